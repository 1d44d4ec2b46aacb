import { useEffect } from 'react';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { GroupId } from '../../foundation/records';
import { GroupMembersSection } from './GroupMembersSection';
import { GroupProfileSection } from './GroupProfileSection';
import { GroupSettingsSection } from './GroupSettingsSection';
import { GroupShareSection } from './GroupShareSection';
import { GroupSheet } from './GroupSheet';
import { useCloseWhen } from './useCloseWhen';
import { useGroupInfo } from './useGroupInfo';

/** Shows all information about one group, and its settings. */
export function GroupInfoSheet({ groupId, onClose }: { groupId: GroupId; onClose(): void }) {
  const t = useT();
  const info = useGroupInfo(groupId);
  useCloseWhen(!info, onClose);
  useWaitingKeys(groupId, info?.status === 'open');
  if (!info) return null;
  return (
    <GroupSheet title={t('group.infoTitle')} flush tall onClose={onClose}>
      <GroupProfileSection info={info} />
      <GroupSettingsSection info={info} />
      <GroupShareSection info={info} />
      {info.members.length > 0 && <GroupMembersSection info={info} />}
    </GroupSheet>
  );
}

/** When the sheet opens, tries again to send the group's key to members who could not be reached. The user sees no message about this. */
function useWaitingKeys(groupId: GroupId, isOpen: boolean) {
  const { groupKeys } = useServices();
  useEffect(() => {
    if (!isOpen) return;
    groupKeys
      .pendingKeys(groupId)
      .then((count) => (count ? groupKeys.handleResendSenderKeys(groupId, true) : undefined))
      .catch(() => undefined);
  }, [groupKeys, groupId, isOpen]);
}
