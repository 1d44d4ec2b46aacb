import { UserPlus, Users } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { didShortCode } from '../../foundation/did';
import { contactDisplayName, didFallbackName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { BottomSheet, Button, useCloseLayer } from '../../ui';
import { type Invitation, settleOpeningLink } from '../session/openingLink';
import styles from './InvitationSheet.module.css';
import { PersonHead } from './PersonHead';

/** Asks before a link adds a friend or joins a group. The name shown comes from the directory, because a link could lie. */
export function InvitationSheet({ did, toGroup, onClose }: Invitation & { onClose(): void }) {
  const t = useT();
  function end() {
    settleOpeningLink();
    // Remove the link from the address once more: closing the sheet takes the browser a step back in its history, where the address still
    // has the link.
    addEventListener('popstate', settleOpeningLink, { once: true });
    onClose();
  }
  return (
    <BottomSheet title={t(toGroup ? 'friends.linkToGroup' : 'friends.linkTitle')} onClose={end}>
      <Question did={did} toGroup={toGroup} />
    </BottomSheet>
  );
}

type Person = { name?: string; quorId?: string };

/**
 * The person's name and handle according to the directory. Null until it has answered. If it does not answer, its last known entry counts.
 */
function usePerson(did: Did): Person | null {
  const { quorIdService } = useServices();
  const friend = useApp((state) => findContact(state.contacts, did));
  const [listed, setListed] = useState<Person | null>(null);
  useEffect(() => {
    let isShown = true;
    void quorIdService.askForHandle(did).then((entry) => {
      const { nickname: name, quorId } = entry ?? quorIdService.lookupProfile(did) ?? {};
      if (isShown) setListed({ name, quorId });
    });
    return () => {
      isShown = false;
    };
  }, [quorIdService, did]);
  return friend && !friend.unconfirmed ? { ...listed, name: contactDisplayName(friend) } : listed;
}

function Question({ did, toGroup }: Invitation) {
  const t = useT();
  const { friendActions, groupActions } = useServices();
  const close = useCloseLayer();
  const person = usePerson(did);

  function agree() {
    Haptics.trigger('success');
    close();
    if (toGroup) void groupActions.joinGroupFromUrlOrInput(toGroup);
    else void friendActions.sendFriendRequest(did, person?.name);
  }

  return (
    <div className={styles.content} aria-live="polite">
      <PersonHead
        name={person?.name ?? didFallbackName(did)}
        did={did}
        quorId={person?.quorId}
        detail={person && !person.name ? t('friends.nobodyKnows') : !person?.quorId && <code>{didShortCode(did)}</code>}
      />
      <Button
        variant="primary"
        wide
        busy={!person && t('common.loading')}
        icon={toGroup ? <Users size={18} /> : <UserPlus size={18} />}
        onClick={agree}
      >
        {t(toGroup ? 'scanner.actionJoinGroup' : 'addFriend.sendRequest')}
      </Button>
    </div>
  );
}
