/**
 * A page that closes in the middle of a meeting has no time to say so, and the others would read for good that it goes on. So the
 * next page says it.
 */
import { readLocal, removeLocal, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import type { Services } from '../../foundation/app';
import { parseFields, readDid, readGroupId, readText } from '../../foundation/readers';
import type { Did, GroupId } from '../../foundation/records';
import { untilItWorks } from '../../foundation/untilItWorks';
import { isHidden } from '../../messaging/receiving/discretion';

const KEY: LocalKey = 'halvex_meeting_farewell_v1';

export const noteFarewell = (did: Did, groupId: GroupId, text: string): unknown =>
  writeLocalJson(KEY, { did, groupId, text });

/** The group has heard it, or the user is back: it would take them out of a meeting that goes on. */
export function forgetFarewell(groupId: GroupId): void {
  if (parseFields(readLocal(KEY) ?? '')?.groupId === groupId) removeLocal(KEY);
}

/** Not while the user hides: everybody in the group would learn when they are back. */
export function sayFarewell(me: Did, groupKeys: Pick<Services['groupKeys'], 'sendGroupMeta'>): void {
  const stored = readLocal(KEY);
  const fields = parseFields(stored ?? '');
  const [did, groupId, text] = [readDid(fields?.did), readGroupId(fields?.groupId), readText(fields?.text)];
  if (did !== me || !groupId || !text || isHidden()) return;
  const isDue = () => readLocal(KEY) === stored;
  async function say() {
    if (!isDue()) return;
    if (!(await groupKeys.sendGroupMeta(groupId!, text!)))
      throw new Error('The farewell to a meeting has not left yet');
    if (isDue()) forgetFarewell(groupId!);
  }
  void untilItWorks(say, isDue);
}
