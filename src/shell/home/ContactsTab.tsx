import { UserPlus, UserRoundX, UsersRound } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { type Store, useApp, useServices, useStore } from '../../foundation/app';
import { didShortCode, isPersonDid, normalizeDid, sameDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { presenceLabel } from '../../foundation/presence';
import type { Contact, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';

import { groupMemberCount } from '../../messaging/contactList';
import { Button, ContactAvatar, EmptyState, IconButton, ListRow, LongList, SearchField } from '../../ui';
import { ScanButton } from '../friends/ScanButton';

import styles from './ContactsTab.module.css';
import { FriendRequestsRow } from './FriendRequestsRow';
import { countRequests, humanContacts, ownRequest } from './friends';
import { NewChannelButton } from './NewChannelButton';
import { RowIcon } from './RowIcon';
import { TabScreen } from './TabScreen';
import { useAreFriendsLoading } from './useAreFriendsLoading';

/**
 * Whether a contact matches the search. Searches everything that the contact's row shows, and also the name that the contact chose if the
 * row shows the user's own name for them.
 */
const isHit = (contact: Contact, handle = '', query: string) =>
  [contactDisplayName(contact), contact.name, handle, contact.did].some((text) => text.toLowerCase().includes(query));

/** The list of the user's friends, groups and channels. */
export function ContactsTab() {
  const t = useT();
  const store = useStore();
  const { threads, quorIdService } = useServices();
  const areDue = useAreFriendsLoading();
  const [query, setQuery] = useState('');
  const contacts = useApp((state) => state.contacts);
  const blockedPeers = useApp((state) => state.blockedPeers);
  const people = useMemo(() => humanContacts({ contacts, blockedPeers }), [contacts, blockedPeers]);
  const [handles, setHandles] = useState<Readonly<Record<Did, string>>>({});
  // Read the stored handles of all people once, and not for each row. Read them again when the contacts change, and when this tab is shown
  // again.
  useEffect(() => setHandles(people.length ? quorIdService.loadRegistry().byDid : {}), [people, quorIdService]);
  const wanted = query.trim();
  const found = wanted
    ? people.filter((contact) => isHit(contact, handles[normalizeDid(contact.did)], wanted.toLowerCase()))
    : people;
  const addFriend = () => openSheet(store, 'addFriend', {});

  return (
    <TabScreen
      title={t('tabs.contacts')}
      actions={
        <>
          <IconButton label={t('chats.createGroup')} onClick={() => newGroup(store)}>
            <UsersRound size={22} />
          </IconButton>
          <NewChannelButton />
          <ScanButton />
          <IconButton label={t('addFriend.title')} onClick={addFriend}>
            <UserPlus size={22} />
          </IconButton>
        </>
      }
      search={
        people.length > 0 && <SearchField label={t('contacts.searchPlaceholder')} value={query} onChange={setQuery} />
      }
    >
      {!wanted && <Requests />}
      {!wanted && <NewGroupRow people={people} />}
      {people.length > 0 && (
        <h2 className={styles.title}>
          {wanted ? t('contacts.searchResults', { n: found.length }) : t('contacts.section')}
        </h2>
      )}
      <LongList items={found}>
        {(contact) => {
          const did = normalizeDid(contact.did);
          return (
            <li key={did}>
              <ContactRow
                contact={contact}
                handle={handles[did]}
                onOpen={() => {
                  setQuery('');
                  threads.openThread(did);
                }}
              />
            </li>
          );
        }}
      </LongList>
      {!people.length && (
        <EmptyState
          icon={<UsersRound size={30} />}
          title={t(areDue ? 'chats.friendsComing' : 'contacts.empty')}
          text={areDue ? undefined : t('contacts.emptyHint')}
        >
          <Button variant="primary" onClick={addFriend}>
            {t('chats.addFriendCta')}
          </Button>
        </EmptyState>
      )}
      {people.length > 0 && !found.length && (
        <EmptyState icon={<UserRoundX size={30} />} title={t('contacts.noMatch', { q: wanted })} />
      )}
    </TabScreen>
  );
}

function Requests() {
  const t = useT();
  const inbound = useApp(countRequests);
  const isWaiting = useApp(ownRequest) !== undefined;
  const second = inbound
    ? t('contacts.pendingIn', { n: inbound })
    : t(isWaiting ? 'contacts.viewOutgoing' : 'contacts.addOrAccept');
  return <FriendRequestsRow second={second} />;
}

function newGroup(store: Store) {
  Haptics.light();
  openSheet(store, 'newGroup', {});
}

/** Starts a new group, or says how many friends the user still needs for one. */
function NewGroupRow({ people }: { people: readonly Contact[] }) {
  const t = useT();
  const store = useStore();
  const friends = people.filter((contact) => isPersonDid(contact.did) && !contact.isChannel).length;
  return (
    <ListRow
      avatar={<RowIcon icon={UsersRound} />}
      title={t('contacts.startGroup')}
      second={t(friends > 1 ? 'contacts.groupPick' : friends ? 'contacts.groupNeedMore' : 'contacts.groupNeedFriends')}
      onPress={() => newGroup(store)}
    />
  );
}

type RowProps = { contact: Contact; handle: string | undefined; onOpen(): void };

function ContactRow({ contact, handle, onOpen }: RowProps) {
  const t = useT();
  const presence = useApp((state) => state.presenceByDid[normalizeDid(contact.did)]);
  const myDid = useApp((state) => state.myIdentity?.did);
  return (
    <ListRow
      avatar={<ContactAvatar contact={contact} size={44} online={presence === 'online'} />}
      title={contactDisplayName(contact) + (sameDid(myDid, contact.did) ? t('contacts.meSuffix') : '')}
      second={
        contact.isGroup ? (
          t('thread.members', { n: groupMemberCount(contact.memberDids, myDid) })
        ) : contact.isChannel ? (
          t('channel.subscribers', { n: contact.subscriberCount ?? 1 })
        ) : handle ? (
          `@${handle}`
        ) : (
          <span className={styles.code}>{didShortCode(contact.did)}</span>
        )
      }
      right={!contact.isGroup && !contact.isChannel && presenceLabel(presence)}
      onPress={onOpen}
    />
  );
}
