import { useApp, useServices } from '../../foundation/app';
import type { GroupId } from '../../foundation/records';
import { findGroup } from '../../messaging/contactList';
import { GroupMemberPicker } from './GroupMemberPicker';

/** Offers nobody who was removed: the group does not take them back. */
export function AddMembersSheet({ groupId, onClose }: { groupId: GroupId; onClose(): void }) {
  const { groupActions } = useServices();
  const group = useApp((state) => findGroup(state.groups, groupId));
  if (!group) return null;
  return (
    <GroupMemberPicker
      mode="add"
      excludeDids={[...group.members, ...group.bannedDids]}
      onPick={(_, dids) => groupActions.handleAddMembers(groupId, dids)}
      onClose={onClose}
    />
  );
}
