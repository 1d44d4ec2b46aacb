import { useServices } from '../../foundation/app';
import { GroupMemberPicker } from './GroupMemberPicker';

/** Friends, a name, and the group is there. */
export function NewGroupSheet({ onClose }: { onClose(): void }) {
  const { groupActions } = useServices();
  return <GroupMemberPicker mode="create" onPick={groupActions.handleCreateGroup} onClose={onClose} />;
}
