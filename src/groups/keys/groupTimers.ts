/**
 * After how long messages of a group disappear. Whoever may choose that tells all, and it travels with every key, so that new members
 * know it. The chat's entry in the contact list shows it; the group's own keeps it when the chat is deleted.
 */
import type { Did, GroupId, GroupRecord, GroupTimer } from '../../foundation/records';
import { watch } from '../../foundation/watch';
import { findContact, findGroup } from '../../messaging/contactList';
import { canEditGroupInfo, groupRoleOf, isGroupMember } from '../../protocol/groups/roles';
import type { GroupDeps } from '../groupServices';

/** Older than any choice. */
const HEARSAY = 1;
const NEVER_CHOSEN = 2;

/** Whoever may choose it also says that there is none: what a plain member told somebody new ends by that. */
export function timerToTell(
  { timer, createdBy, admins }: Omit<GroupRecord, 'bannedDids'>,
  me: Did,
): GroupTimer | undefined {
  if (timer || !canEditGroupInfo(groupRoleOf(me, createdBy, admins))) return timer;
  return { seconds: 0, setAt: NEVER_CHOSEN };
}

export function createGroupTimers({ store, services, now }: Pick<GroupDeps, 'store' | 'services' | 'now'>) {
  return {
    /** Whoever is new believes a plain member who lets them in, until somebody says so who may choose it. */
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
        await groupLogs.learn(groupId, { timer: { seconds, setAt: mayChoose ? Math.min(setAt, now()) : HEARSAY } });
    },

    /** Follows what is chosen in the chats. Returns the undo. */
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
