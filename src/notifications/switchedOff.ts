/** What the user said on this device. The system's permission outlasts it, and browsers give no way to hand that back. */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';

const SWITCHED_OFF_KEY: LocalKey = 'halvex_native_push_user_disabled_v1';

export const isSwitchedOff = (): boolean => readLocal(SWITCHED_OFF_KEY) === '1';
export const switchOff = (): unknown => writeLocal(SWITCHED_OFF_KEY, '1');
export const switchOn = (): void => removeLocal(SWITCHED_OFF_KEY);
