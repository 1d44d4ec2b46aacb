/** Creating a group, adding people, leaving and dissolving it. */
import { Haptics } from '../../device/haptics';
import { throwWhileMoving } from '../../foundation/departure';
import { includesDid, toDidSet } from '../../foundation/did';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import type { Did, GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { displayNameForDid, findGroup } from '../../messaging/contactList';
import { isBanned } from '../../protocol/groups/bans';
import { MAX_GROUP_MEMBERS } from '../../protocol/groups/roles';
import type { ActionDeps } from '../groupServices';
import type { OwnGroups } from './ownGroups';

function checkSize(count: number) {
  if (count > MAX_GROUP_MEMBERS) throw new ErrorForUser('groupErr.tooManyMembers', { n: MAX_GROUP_MEMBERS });
}

export function createMembership({ store, services }: ActionDeps, own: OwnGroups) {
  return {
    /** Creates a group. It appears at once, even without a connection. The other members learn of it when there is a connection. */
    async handleCreateGroup(name: string, memberDids: readonly Did[]): Promise<void> {
      throwWhileMoving();
      const { myIdentity: me } = store.get();
      if (!me || !services.session) throw new ErrorForUser('groupErr.identityGateway');
      const others = toDidSet(memberDids);
      others.delete(me.did);
      checkSize(others.size + 1);
      const { id } = await services.groupLogs.create(name, [...others]);
      services.threads.openThread(id);
    },

    async handleAddMembers(groupId: GroupId, dids: readonly Did[]): Promise<void> {
      const { group } = own.open(groupId, 'groupErr.groupMissing');
      const added = [...toDidSet(dids)].filter((did) => !includesDid(group.members, did));
      if (!added.length) throw new ErrorForUser('groupErr.pickNewFriends');
      const banned = added.find((did) => isBanned(group.bannedDids, did));
      if (banned)
        throw new ErrorForUser('groupErr.removedBefore', { name: displayNameForDid(store.get().contacts, banned) });
      checkSize(group.members.length + added.length);
      await own.change(
        groupId,
        { kind: 'add', dids: added, names: added.map(own.publicNameOf) },
        'groupErr.groupMissing',
      );
    },

    async leaveGroup(groupId: GroupId): Promise<void> {
      throwWhileMoving();
      const group = findGroup(store.get().groups, groupId);
      if (!group || !(await own.agrees(group, translate('confirm.leaveGroup'), translate('group.leaveGroup')))) return;
      Haptics.warning();
      // If no member has let the user in yet, this only withdraws the request to join. If the app was asking the user whether to load the
      // group's very long log, this only answers no. The members see nothing of either. Otherwise, add to the group's log that the user has
      // left.
      if (!(await services.groupLogs.withdraw(groupId))) {
        await services.groupLogs.change(groupId, { kind: 'leave' });
        await services.groupLogs.forget(groupId);
      }
      await services.conversationActions.purgePeerLocal(groupId, false);
      services.toast(translate('toast.leftGroup'));
      // If the group's keys cannot be deleted now, they are deleted after the next login.
      services.groupKeys.forget(groupId).catch((error) => console.warn('[Groups] keys not forgotten yet', error));
    },

    async dissolveGroup(groupId: GroupId): Promise<void> {
      const { group, role } = own.open(groupId, 'groupErr.groupMissing');
      if (role !== 'owner') throw new ErrorForUser('groupErr.notOwner');
      if (!(await own.agrees(group, translate('confirm.dissolveGroup'), translate('group.dissolveGroup')))) return;
      Haptics.warning();
      await own.change(groupId, { kind: 'dissolve' }, 'groupErr.notOwner');
      void own.announce(groupId, translate('toast.dissolved'), ({ isClosed = false }) => isClosed);
    },
  };
}
