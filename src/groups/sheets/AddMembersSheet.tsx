import { useServices } from '../../foundation/app';
import type { GroupId } from '../../foundation/records';
import { GroupMemberPicker } from './GroupMemberPicker';
import { useCloseWhen } from './useCloseWhen';
import { useGroupInfo } from './useGroupInfo';

export function AddMembersSheet({ groupId, onClose }: { groupId: GroupId; onClose(): void }) {
  const { groupActions } = useServices();
  const info = useGroupInfo(groupId);
  useCloseWhen(info?.status !== 'open', onClose);
  if (info?.status !== 'open') return null;
  return (
    <GroupMemberPicker
      mode="add"
      excludeDids={info.group.members}
      removedDids={info.group.bannedDids}
      onPick={(_, dids) => groupActions.handleAddMembers(groupId, dids)}
      onClose={onClose}
    />
  );
}
