import { useServices } from '../../foundation/app';
import { GroupMemberPicker } from './GroupMemberPicker';

/** Creates a group from a name and some friends. */
export function NewGroupSheet({ onClose }: { onClose(): void }) {
  const { groupActions } = useServices();
  return <GroupMemberPicker mode="create" onPick={groupActions.handleCreateGroup} onClose={onClose} />;
}
