/**
 * The timer after which messages of a group disappear. The owner and admins set it. It is sent with every key, so that new members get it.
 * The contact list shows it, and the group's own record keeps it when the chat is deleted.
 */
import type { Did, GroupId, GroupRecord, GroupTimer } from '../../foundation/records';
import { watch } from '../../foundation/watch';
import { findContact, findGroup } from '../../messaging/contactList';
import { canEditGroupInfo, groupRoleOf, isGroupMember } from '../../protocol/groups/roles';
import type { GroupDeps } from '../groupServices';

/**
 * Dates for a timer that was only reported by a plain member, and for having no timer. Both are older than any real choice, so a real
 * choice replaces them.
 */
const UNCONFIRMED_TIMER_DATE = 1;
const NO_TIMER_DATE = 2;

/**
 * The timer that is sent to other members. The owner and admins also send that there is no timer, which overrides what a plain member told
 * a new one.
 */
export function timerToTell(
  { timer, createdBy, admins }: Omit<GroupRecord, 'bannedDids'>,
  me: Did,
): GroupTimer | undefined {
  if (timer || !canEditGroupInfo(groupRoleOf(me, createdBy, admins))) return timer;
  return { seconds: 0, setAt: NO_TIMER_DATE };
}

export function createGroupTimers({ store, services, now }: Pick<GroupDeps, 'store' | 'services' | 'now'>) {
  return {
    /**
     * Takes over a timer that another member sent. A new member also believes a plain member, until the owner or an admin sends a timer.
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
          timer: { seconds, setAt: mayChoose ? Math.min(setAt, now()) : UNCONFIRMED_TIMER_DATE },
        });
    },

    /** Stores the timers that the user chooses in chats. Returns a function that ends it. */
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
