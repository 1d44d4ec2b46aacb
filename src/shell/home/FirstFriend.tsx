import { UserPlus } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { Button } from '../../ui';
import { MyCardPanel } from '../friends/MyCardPanel';
import styles from './FirstFriend.module.css';
import { useAreFriendsLoading } from './useAreFriendsLoading';

/** Shown to a user without friends: a button to add somebody, and the card by which others can add the user. */
export function FirstFriend() {
  const t = useT();
  const store = useStore();
  const areDue = useAreFriendsLoading();
  return (
    <section className={styles.first}>
      <div className={styles.text}>
        <h2>{t(areDue ? 'chats.friendsComing' : 'chats.empty')}</h2>
        {!areDue && <p>{t('chats.emptyOnlyAiHint')}</p>}
      </div>
      <Button
        variant="primary"
        wide
        icon={<UserPlus size={18} />}
        onClick={() => {
          Haptics.light();
          openSheet(store, 'addFriend', {});
        }}
      >
        {t('chats.addFriendCta')}
      </Button>
      <MyCardPanel showsCode />
    </section>
  );
}
