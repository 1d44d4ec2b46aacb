/**
 * A page that closes during a meeting has no time to send "leave", so the other participants would go on counting this user. So the signal
 * is stored, and the next page sends it.
 */
import { readLocal, removeLocal, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { Services } from '../../foundation/app';
import { parseFields, readDid, readGroupId, readText } from '../../foundation/readers';
import type { Did, GroupId } from '../../foundation/records';
import { retryUntilDone } from '../../foundation/retryUntilDone';
import { isPresenceHidden } from '../../messaging/receiving/presenceGuard';

const LEAVE_SIGNAL_KEY: LocalKey = 'halvex_meeting_farewell_v1';

export const storeLeaveSignal = (did: Did, groupId: GroupId, text: string): unknown =>
  writeLocalJson(LEAVE_SIGNAL_KEY, { did, groupId, text });

/**
 * Deletes the stored "leave" signal when the group has received it, or when the user rejoins the meeting. It would otherwise take them out
 * of the meeting again.
 */
export function forgetLeaveSignal(groupId: GroupId): void {
  if (parseFields(readLocal(LEAVE_SIGNAL_KEY) ?? '')?.groupId === groupId) removeLocal(LEAVE_SIGNAL_KEY);
}

/**
 * Sends the stored signal that the user has left a meeting. Does not send it if the user hides their presence, because it would show the
 * group that they are online.
 */
export function sendStoredLeaveSignal(me: Did, groupKeys: Pick<Services['groupKeys'], 'sendGroupMeta'>): void {
  const stored = readLocal(LEAVE_SIGNAL_KEY);
  const fields = parseFields(stored ?? '');
  const [did, groupId, text] = [readDid(fields?.did), readGroupId(fields?.groupId), readText(fields?.text)];
  if (did !== me || !groupId || !text || isPresenceHidden()) return;
  const isDue = () => readLocal(LEAVE_SIGNAL_KEY) === stored;
  async function say() {
    if (!isDue()) return;
    if (!(await groupKeys.sendGroupMeta(groupId!, text!)))
      throw new Error('The farewell to a meeting has not left yet');
    if (isDue()) forgetLeaveSignal(groupId!);
  }
  void retryUntilDone(say, isDue);
}
