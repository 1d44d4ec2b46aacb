import { whyActionsAreRefused } from '../../foundation/departure';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Contact, Did, GroupRecord, Refusal } from '../../foundation/records';
import { findGroup, whyNotJoined } from '../contactList';

const CANNOT_WRITE_IN_GROUP_YET_TRANSLATION_KEYS = {
  asked: 'sendErr.notLetIn',
  linkOver: 'sendErr.linkOver',
  full: 'sendErr.groupFull',
  long: 'sendErr.groupLong',
  outdated: 'sendErr.groupOutdated',
} as const;

/** The reason why the user may not write. `toast`: the reason is also shown as a toast. */
type PostRefusal = Refusal & { toast?: true };

/**
 * Returns why the user may not write in this conversation, in the form for `refusalText`. Returns null if the user may write. Applies to
 * everything that is sent: typed, resent, forwarded, attached or scheduled.
 */
export function mayPost(thread: Contact, groups: readonly GroupRecord[], me: Did, now: number): PostRefusal | null {
  const away = whyActionsAreRefused();
  if (away) return { why: away };
  if (thread.groupClosed) return { why: 'sendErr.groupDissolved' };
  if (thread.removedFromGroup) return { why: 'sendErr.notInGroup' };
  if (!thread.isGroup) return null;

  const group = findGroup(groups, thread.did);
  if (!group) return { why: 'sendErr.groupDissolved' };
  const asked = whyNotJoined(groups, thread);
  if (asked) return { why: CANNOT_WRITE_IN_GROUP_YET_TRANSLATION_KEYS[asked] };
  if (group.muteAll && !sameDid(group.createdBy, me)) return { why: 'group.muteAllActiveToast', toast: true };
  const mutedUntil = group.mutedMembers?.[normalizeDid(me)];
  if (mutedUntil === 0) return { why: 'groupErr.mutedPermanent', toast: true };
  if (mutedUntil && mutedUntil > now) return { why: 'groupErr.mutedUntil', until: mutedUntil, toast: true };
  return null;
}
