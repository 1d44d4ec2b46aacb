import { sharedNow } from '../../foundation/clock';
import type { Feature } from '../../foundation/features';
import type { companionTexts, deviceTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    deviceList: Record<never, never>;
    multiDeviceSync: Record<never, never>;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    device: typeof deviceTexts;
    companion: typeof companionTexts;
  }
}

const screens = () => import('./screens');

/** The list of the account's devices. Each device stores its own list, and changes do not reach the others. */
export const devices = {
  texts: () => screens().then(({ deviceTexts: device, companionTexts: companion }) => ({ device, companion })),
  sessionServices: async () => {
    const { createDeviceServices } = await import('./deviceServices');
    return (app) => createDeviceServices({ ...app, now: sharedNow });
  },
  sheets: {
    deviceList: () => screens().then((module) => module.DeviceManagerSheet),
    multiDeviceSync: () => import('./companions/MultiDeviceSyncModal').then((module) => module.MultiDeviceSyncModal),
  },
  meRows: () => screens().then(({ DevicesSection }) => ({ security: { devices: DevicesSection } })),
  inbound: ({ services }) => ({ ownDevices: (text, arrival) => services.inboundSelfSync(text, arrival) }),
  outbound: ({ services }) => ({
    ownDevices: (did, text) => void services.selfSyncEngine.syncOutboundToCompanions(did, text),
  }),
} satisfies Feature;
