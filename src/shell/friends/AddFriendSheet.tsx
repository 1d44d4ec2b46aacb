import { MessageCircle, UserPlus, UserRoundX } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { didShortCode } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { BottomSheet, Button, isEnter, SearchField, Spinner, useCloseLayer } from '../../ui';
import styles from './AddFriendSheet.module.css';
import { type FoundPeer, type FriendSearch, searchFriend } from './friendSearch';
import { MyCardPanel } from './MyCardPanel';
import { NearfieldButton } from './NearfieldButton';
import { PersonHead } from './PersonHead';
import { ScanButton } from './ScanButton';
import { useMyCard } from './useMyCard';

const ADD_FRIEND_SEARCH_DEBOUNCE_MS = 280;

/** Finds people by handle, DID or link, and shows the user's own card, by which others find them. */
export function AddFriendSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const others = (
    <>
      <ScanButton />
      <NearfieldButton />
    </>
  );
  return (
    <BottomSheet title={t('addFriend.title')} actions={others} tall onClose={onClose}>
      <div className={styles.content}>
        <Finder />
        <MyCardPanel />
      </div>
    </BottomSheet>
  );
}

type Answer = { text: string; result: FriendSearch };

/**
 * Searches for what the user types, after a short pause in typing. `entered` is the text for which the user has last pressed Enter. It is
 * searched for without that pause.
 */
function useFriendSearch(text: string, entered: { text: string }): Answer | null {
  const { quorIdService } = useServices();
  const { did, quorId } = useMyCard();
  const [answer, setAnswer] = useState<Answer | null>(null);
  useEffect(() => {
    let isCurrent = true;
    const search = async () => {
      for await (const result of searchFriend(quorIdService, text, { did, quorId })) {
        if (!isCurrent) return;
        setAnswer({ text, result });
      }
    };
    const timer = setTimeout(() => text && void search(), text === entered.text ? 0 : ADD_FRIEND_SEARCH_DEBOUNCE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [quorIdService, text, did, quorId, entered]);
  return text ? answer : null;
}

function Finder() {
  const t = useT();
  const [typed, setTyped] = useState('');
  const [entered, setEntered] = useState({ text: '' });
  const text = typed.trim();
  const answer = useFriendSearch(text, entered);
  const act = useActions();

  function onKeyDown(event: KeyboardEvent) {
    if (!isEnter(event)) return;
    event.preventDefault();
    if (answer?.text === text && answer.result.status === 'found') act(answer.result.peer);
    else setEntered({ text });
  }

  return (
    <>
      <SearchField
        className={styles.search}
        label={t('addFriend.searchPh')}
        value={typed}
        onChange={setTyped}
        onKeyDown={onKeyDown}
        autoFocus
      />
      {answer && (
        <div className={styles.result} aria-live="polite">
          <Result result={answer.result} onPress={act} />
        </div>
      )}
    </>
  );
}

/** Whether the contact is a friend, or a group that the user is a member of. */
const isFriendOrOwnGroup = (contact: Contact | undefined): boolean =>
  contact !== undefined && !contact.unconfirmed && !contact.removedFromGroup;

/** What a press on a search result does: opens the chat of a friend or own group, joins the group, or sends a friend request. */
function useActions() {
  const { friendActions, groupActions, threads } = useServices();
  const contacts = useApp((state) => state.contacts);
  const close = useCloseLayer();
  return ({ did, nickname, isGroup, invitation }: FoundPeer) => {
    if (isFriendOrOwnGroup(findContact(contacts, did))) {
      close();
      threads.openThread(did);
    } else if (invitation) {
      Haptics.trigger('success');
      close();
      void groupActions.joinGroupFromUrlOrInput(invitation);
    } else if (!isGroup) {
      Haptics.trigger('success');
      close();
      void friendActions.sendFriendRequest(did, nickname);
    }
  };
}

function Result({ result, onPress }: { result: FriendSearch; onPress(peer: FoundPeer): void }) {
  const t = useT();
  const isConnected = useApp((state) => state.gatewayStatus === 'ok');
  switch (result.status) {
    case 'found':
      return <Peer peer={result.peer} onPress={() => onPress(result.peer)} />;
    case 'self':
      return <p>💡 {t('addFriend.self')}</p>;
    case 'searching':
      return (
        <p>
          <Spinner size={18} /> {t('addFriend.searching')}
        </p>
      );
    case 'not_found':
      return (
        <>
          <p>
            <UserRoundX size={20} aria-hidden="true" /> <strong>{t('addFriend.userNotFound')}</strong>
          </p>
          <p>{t('addFriend.addHint')}</p>
        </>
      );
    case 'unanswered':
      return <p>{t(isConnected && navigator.onLine ? 'addFriend.unanswered' : 'addFriend.offline')}</p>;
    case 'invalid':
      return <p>{t('addFriend.badInput')}</p>;
  }
}

function Peer({ peer, onPress }: { peer: FoundPeer; onPress(): void }) {
  const t = useT();
  const isKnown = useApp((state) => isFriendOrOwnGroup(findContact(state.contacts, peer.did)));
  const { did, nickname, quorId, avatarEmoji, isGroup, invitation } = peer;
  if (isGroup && !isKnown && !invitation) return <p>{t('addFriend.groupNeedsLink')}</p>;
  const action = isGroup
    ? t(isKnown ? 'scanner.actionEnterGroup' : 'scanner.actionJoinGroup')
    : t(isKnown ? 'addFriend.sendMessage' : 'addFriend.sendRequest');
  return (
    <>
      <PersonHead
        name={nickname}
        did={did}
        emoji={isGroup ? avatarEmoji : undefined}
        group={isGroup}
        quorId={quorId}
        detail={!quorId && <code>{didShortCode(did)}</code>}
      />
      {isKnown && <p>{t(isGroup ? 'addFriend.alreadyInGroup' : 'addFriend.alreadyFriends')}</p>}
      <Button
        variant="primary"
        wide
        icon={isKnown ? <MessageCircle size={18} /> : <UserPlus size={18} />}
        onClick={onPress}
      >
        {action}
      </Button>
    </>
  );
}
