import { UserPlus } from 'lucide-react';
import { useApp, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { CountBadge, ListRow } from '../../ui';
import styles from './FriendRequestsRow.module.css';
import { countRequests } from './friends';

/** Leads to the friend requests, and says whether any of them waits for an answer. */
export function FriendRequestsRow({ second }: { second: string }) {
  const t = useT();
  const store = useStore();
  const waiting = useApp(countRequests);
  return (
    <ListRow
      avatar={
        <span className={styles.icon} data-waiting={waiting > 0 || undefined}>
          <UserPlus size={22} aria-hidden="true" />
        </span>
      }
      title={t('contacts.newFriends')}
      second={second}
      right={<CountBadge count={waiting} />}
      onPress={() => openSheet(store, 'friendRequests', {})}
    />
  );
}
