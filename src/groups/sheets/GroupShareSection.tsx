/*
 * Offers two rows for bringing people into an open group, each of which leads to another sheet.
 * With any other status it renders nothing.
 */
import { QrCode, UserPlus } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { SettingsRow, useCloseLayer } from '../../ui';
import styles from './GroupSettingsSection.module.css';
import type { GroupInfo } from './useGroupInfo';

/** Two ways to bring people into a group: adding friends, and sharing the invite link. */
export function GroupShareSection({ info: { status, groupId } }: { info: GroupInfo }) {
  const t = useT();
  const store = useStore();
  const close = useCloseLayer();
  // Stays below the hooks, which have to run on every render even if the status changes.
  if (status !== 'open') return null;
  return (
    <div className={styles.section}>
      <SettingsRow
        icon={<UserPlus size={20} />}
        title={t('group.addMembers')}
        onPress={() => {
          Haptics.light();
          // Adding members replaces the present sheet, so this one is closed before the next is
          // opened.
          close();
          openSheet(store, 'addMembers', { groupId });
        }}
      />
      <SettingsRow
        icon={<QrCode size={20} />}
        title={t('group.shareGroup')}
        onPress={() => {
          Haptics.light();
          // Here the present sheet is not closed, so the link sheet opens in addition to it.
          openSheet(store, 'groupLink', { groupId });
        }}
      />
    </div>
  );
}
