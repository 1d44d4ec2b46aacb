import { useApp, useServices } from '../foundation/app';
import { sameDid } from '../foundation/did';
import { useT } from '../foundation/LocaleProvider';
import type { Did } from '../foundation/records';
import { displayNameForDid, findContact } from '../messaging/contactList';
import { stateOfRequest } from '../messaging/wording/stateOfRequest';
import { Button } from '../ui';
import styles from './FriendRequestStrip.module.css';

/**
 * Shows an unanswered friend request above the messages. If the other person sent it, there are buttons to answer it. If the user sent it,
 * a text says that there is no answer yet.
 */
export function FriendRequestStrip({ did }: { did: Did }) {
  const t = useT();
  const { friendActions } = useServices();
  const name = useApp((state) => displayNameForDid(state.contacts, did));
  const request = useApp((state) => {
    const contact = findContact(state.contacts, did);
    return contact && !contact.unconfirmed ? undefined : state.friendReqs.find((one) => sameDid(one.did, did));
  });
  if (!request) return null;
  if (request.direction === 'out') return <p className={styles.waiting}>{t(stateOfRequest(request))}</p>;
  return (
    <section className={styles.strip} aria-label={t('contacts.newFriends')}>
      <p className={styles.text}>
        <strong>{t('contacts.newFriends')}</strong>
        {t('toast.friendIncoming', { name })}
      </p>
      <Button small onClick={() => friendActions.declineFriend(did)}>
        {t('friends.decline')}
      </Button>
      <Button small variant="primary" onClick={() => void friendActions.acceptFriend(did)}>
        {t('friends.accept')}
      </Button>
    </section>
  );
}
