/**
 * Whether the user has turned off notifications on this device. The app has to remember it, because it cannot give back the system's
 * permission.
 */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';

const NOTIFICATIONS_OFF_STORAGE_KEY: LocalKey = 'halvex_native_push_user_disabled_v1';

export const isSwitchedOff = (): boolean => readLocal(NOTIFICATIONS_OFF_STORAGE_KEY) === '1';
export const switchOff = (): unknown => writeLocal(NOTIFICATIONS_OFF_STORAGE_KEY, '1');
export const switchOn = (): void => removeLocal(NOTIFICATIONS_OFF_STORAGE_KEY);
