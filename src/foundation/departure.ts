/**
 * Whether the account is leaving this device for another one. What arrives meanwhile would not be among what the other one gets, and
 * its writers would read that it was delivered: it stays at the gateway, for the device on which the account goes on.
 */
import { createDeviceSetting } from '../device/deviceSetting';
import { ErrorForUser } from './ErrorForUser';
import type { TextKey } from './texts/catalogs';

/** "left": the other device may have everything. Only the user knows better. */
const STAGES = ['here', 'leaving', 'left'] as const;

export const departure = createDeviceSetting<(typeof STAGES)[number]>('halvex_departure_v1', {
  read: (text) => STAGES.find((stage) => stage === text),
  write: (stage) => stage,
  initial: () => 'here',
});

/** Why nothing that the user says is taken here. It would reach nobody, and be missing on the other device. */
export function whyNothingLeaves(): TextKey | null {
  const stage = departure.get();
  if (stage === 'here') return null;
  return stage === 'left' ? 'sendErr.accountLeft' : 'sendErr.accountLeaving';
}

/** Fails with that reason. */
export function mustBeHere(): void {
  const why = whyNothingLeaves();
  if (why) throw new ErrorForUser(why);
}
