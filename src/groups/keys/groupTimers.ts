/**
 * The timer after which messages of a group disappear. Only the owner and admins can set the timer. It is sent together with every key,
 * so that new members get it. It is stored in the contact list, and also with the group, where it remains when the chat is deleted.
 */
import type { Did, GroupId, GroupRecord, GroupTimer } from '../../foundation/records';
import { watch } from '../../foundation/watch';
import { findContact, findGroup } from '../../messaging/contactList';
import { canEditGroupInfo, groupRoleOf, isGroupMember } from '../../protocol/groups/roles';
import type { GroupDeps } from '../groupServices';

/**
 * These stand in place of the date on which a timer for disappearing messages was chosen. The first marks a timer that only a plain member
 * has reported, the second says that the group has no timer. Both are older than any real date, so a timer that the owner or an admin has
 * chosen replaces them.
 */
const PLACEHOLDER_DATE_IF_PLAIN_MEMBER_SENT_DISAPPEARING_MESSAGE_TIMER = 1;
const PLACEHOLDER_DATE_IF_GROUP_HAS_NO_DISAPPEARING_MESSAGE_TIMER = 2;

/**
 * Returns the timer for disappearing messages that this device sends to other members. If the group has no timer, the owner and admins send
 * that, too, because a new member may have got an outdated timer from a plain member.
 */
export function timerToTell(
  { timer, createdBy, admins }: Omit<GroupRecord, 'bannedDids'>,
  me: Did,
): GroupTimer | undefined {
  if (timer || !canEditGroupInfo(groupRoleOf(me, createdBy, admins))) return timer;
  return { seconds: 0, setAt: PLACEHOLDER_DATE_IF_GROUP_HAS_NO_DISAPPEARING_MESSAGE_TIMER };
}

export function createGroupTimers({ store, services, now }: Pick<GroupDeps, 'store' | 'services' | 'now'>) {
  return {
    /**
     * Stores a timer for disappearing messages that another member sent. Only the owner and admins may set it. But if the user is new in
     * the group, one from a plain member counts until the owner or an admin sends theirs.
     */
    async hear(
      groupId: GroupId,
      { seconds, setAt }: GroupTimer,
      { by, isNewHere = false }: { by: Did; isNewHere?: boolean },
    ): Promise<void> {
      const { groupLogs } = services;
      await groupLogs.whenRead(groupId);
      const known = findGroup(store.get().groups, groupId)?.timer;
      if (known && known.setAt >= setAt) return;
      const group = groupLogs.logged(groupId);
      if (!group || !isGroupMember(group, by)) return;
      const mayChoose = canEditGroupInfo(groupRoleOf(by, group.createdBy, group.admins));
      if (mayChoose || isNewHere)
        await groupLogs.learn(groupId, {
          timer: {
            seconds,
            setAt: mayChoose
              ? Math.min(setAt, now())
              : PLACEHOLDER_DATE_IF_PLAIN_MEMBER_SENT_DISAPPEARING_MESSAGE_TIMER,
          },
        });
    },

    /**
     * When the user sets the timer for disappearing messages in a group's chat, stores the timer with the group as well. Returns a function
     * that ends this.
     */
    start: (): (() => void) =>
      watch(
        store,
        ({ contacts, isCryptoLeader }) => (isCryptoLeader ? contacts : null),
        (contacts) => {
          if (!contacts) return;
          for (const { id, timer } of store.get().groups) {
            const { expireAfterSec: seconds = 0, expireSetAt: setAt = 0 } = findContact(contacts, id) ?? {};
            if (setAt > (timer?.setAt ?? 0)) void services.groupLogs.learn(id, { timer: { seconds, setAt } });
          }
        },
      ),
  };
}
export type GroupTimers = ReturnType<typeof createGroupTimers>;
