import { useSyncExternalStore } from 'react';
import type { DeviceSetting } from './deviceSetting';
import { type DeviceSettings, deviceSettings } from './deviceSettings';

const settings: { [N in keyof DeviceSettings]: DeviceSetting<DeviceSettings[N]> } = deviceSettings;

/** A setting as it is now, whichever tab it was chosen in, and what changes it in all of them. */
export function useDeviceSetting<N extends keyof DeviceSettings>(name: N) {
  const { subscribe, get, set } = settings[name];
  return [useSyncExternalStore(subscribe, get), set] as const;
}
