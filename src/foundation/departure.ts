/**
 * Whether the account is moving from this device to another one. Messages that arrive meanwhile stay at the gateway for the other device.
 * If this device accepted them, they would be missing on the other one, although their writers would see them as delivered.
 */
import { createDeviceSetting } from '../device/deviceSetting';
import { ErrorForUser } from './ErrorForUser';
import type { TextKey } from './texts/catalogs';

/**
 * The stages of moving the account to another device. `left`: the other device may have the whole account. Only the user can say
 * whether it does.
 */
const STAGES_OF_MOVING_ACCOUNT_TO_OTHER_DEVICE = ['here', 'leaving', 'left'] as const;

export const departure = createDeviceSetting<(typeof STAGES_OF_MOVING_ACCOUNT_TO_OTHER_DEVICE)[number]>(
  'halvex_departure_v1',
  {
    read: (text) => STAGES_OF_MOVING_ACCOUNT_TO_OTHER_DEVICE.find((stage) => stage === text),
    write: (stage) => stage,
    initial: () => 'here',
  },
);

/**
 * The reason to show when an action of the user is refused because the account is moving to another device. The action would reach nobody,
 * and its result would be missing on the other device. Null if nothing is refused.
 */
export function whyActionsAreRefused(): TextKey | null {
  const stage = departure.get();
  if (stage === 'here') return null;
  return stage === 'left' ? 'sendErr.accountLeft' : 'sendErr.accountLeaving';
}

/** Throws an error for the user if the account is moving to another device, or has moved there. */
export function throwWhileMoving(): void {
  const why = whyActionsAreRefused();
  if (why) throw new ErrorForUser(why);
}
