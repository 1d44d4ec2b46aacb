import { useSyncExternalStore } from 'react';
import type { DeviceSetting } from './deviceSetting';
import { type DeviceSettings, deviceSettings } from './deviceSettings';

const settings: { [N in keyof DeviceSettings]: DeviceSetting<DeviceSettings[N]> } = deviceSettings;

/** The current value of a device setting, and a function that changes it in all tabs. */
export function useDeviceSetting<N extends keyof DeviceSettings>(name: N) {
  const { subscribe, get, set } = settings[name];
  return [useSyncExternalStore(subscribe, get), set] as const;
}
