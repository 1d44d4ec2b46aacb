import { whyNothingLeaves } from '../../foundation/departure';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Contact, Did, GroupRecord } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { askedToJoin, findGroup } from '../contactList';
import { untilLabel } from '../wording/timeLabels';

/** Why nothing may be written here. Some reasons are worth a toast besides the error line. */
export type PostRefusal = { text: string; toast?: true };

/** For everything that is sent: typed, resent, forwarded, attached or scheduled. Groups have rules of their own. */
export function mayPost(thread: Contact, groups: readonly GroupRecord[], me: Did, now: number): PostRefusal | null {
  const away = whyNothingLeaves();
  if (away) return { text: translate(away) };
  if (thread.groupClosed) return { text: translate('sendErr.groupDissolved') };
  if (thread.removedFromGroup) return { text: translate('sendErr.notInGroup') };
  if (!thread.isGroup) return null;

  const group = findGroup(groups, thread.did);
  if (!group) return { text: translate('sendErr.groupDissolved') };
  const asked = askedToJoin(groups, thread);
  if (asked) return { text: translate(asked === 'asked' ? 'sendErr.notLetIn' : 'sendErr.linkOver') };
  if (group.muteAll && !sameDid(group.createdBy, me))
    return { text: translate('group.muteAllActiveToast'), toast: true };
  const mutedUntil = group.mutedMembers?.[normalizeDid(me)];
  if (mutedUntil === 0) return { text: translate('groupErr.mutedPermanent'), toast: true };
  if (mutedUntil && mutedUntil > now)
    return { text: translate('groupErr.mutedUntil', { time: untilLabel(mutedUntil, now) }), toast: true };
  return null;
}
