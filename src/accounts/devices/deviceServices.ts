import type { App } from '../../foundation/app';
import { createDeviceRoster, type DeviceRoster } from './deviceRoster';
import { createInboundSelfSync, type InboundSelfSync } from './inboundSelfSync';
import { createPairedDeviceRegistry, type PairedDeviceRegistry } from './pairedDeviceRegistry';
import { createRevocationRegistry, type RevocationRegistry } from './revocationRegistry';
import { createSelfSync, type SelfSync } from './selfSync';

type DeviceServices = SelfSync & {
  revocationRegistry: RevocationRegistry;
  deviceRoster: DeviceRoster;
  pairedDeviceRegistry: PairedDeviceRegistry;
  inboundSelfSync: InboundSelfSync;
};

declare module '../../foundation/app' {
  interface Services extends DeviceServices {}
}

export const createDeviceServices = (deps: App & { now(): number }): DeviceServices => ({
  revocationRegistry: createRevocationRegistry(deps),
  deviceRoster: createDeviceRoster(deps),
  pairedDeviceRegistry: createPairedDeviceRegistry(deps),
  inboundSelfSync: createInboundSelfSync(deps),
  ...createSelfSync(deps),
});
