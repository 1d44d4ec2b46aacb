import { UserPlus } from 'lucide-react';
import { useApp, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { CountBadge, ListRow } from '../../ui';
import { countRequests } from './friends';
import { RowIcon } from './RowIcon';

/** Opens the friend requests, and shows how many of them wait for the user's answer. */
export function FriendRequestsRow({ second }: { second: string }) {
  const t = useT();
  const store = useStore();
  const waiting = useApp(countRequests);
  return (
    <ListRow
      avatar={<RowIcon icon={UserPlus} waits={waiting > 0} />}
      title={t('contacts.newFriends')}
      second={second}
      right={<CountBadge count={waiting} />}
      onPress={() => openSheet(store, 'friendRequests', {})}
    />
  );
}
