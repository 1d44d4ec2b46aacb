import { UserPlus, UserRoundX, UsersRound } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useApp, useServices, useStore } from '../../foundation/app';
import { didShortCode, normalizeDid, sameDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import { presenceLabel } from '../../foundation/presence';
import type { Contact, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { Button, ContactAvatar, EmptyState, IconButton, ListRow, SearchField } from '../../ui';
import { ScanButton } from '../friends/ScanButton';
import styles from './ContactsTab.module.css';
import { FriendRequestsRow } from './FriendRequestsRow';
import { countRequests, hasAsked, humanContacts } from './friends';
import { LongList } from './LongList';
import { TabScreen } from './TabScreen';

/** By all that the row shows, and by the name that a remark hides. */
const isHit = (contact: Contact, handle = '', query: string) =>
  [contactDisplayName(contact), contact.name, handle, contact.did].some((text) => text.toLowerCase().includes(query));

/** Everybody the user knows. */
export function ContactsTab() {
  const t = useT();
  const store = useStore();
  const { threads, quorIdService } = useServices();
  const [query, setQuery] = useState('');
  const contacts = useApp((state) => state.contacts);
  const blockedPeers = useApp((state) => state.blockedPeers);
  const people = useMemo(() => humanContacts({ contacts, blockedPeers }), [contacts, blockedPeers]);
  const [handles, setHandles] = useState<Readonly<Record<Did, string>>>({});
  // Read once for all rows, and again whenever the tab is shown.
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
        <EmptyState icon={<UsersRound size={30} />} title={t('contacts.empty')} text={t('contacts.emptyHint')}>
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
  const isWaiting = useApp(hasAsked);
  const second = inbound
    ? t('contacts.pendingIn', { n: inbound })
    : t(isWaiting ? 'contacts.viewOutgoing' : 'contacts.addOrAccept');
  return <FriendRequestsRow second={second} />;
}

type RowProps = { contact: Contact; handle: string | undefined; onOpen(): void };

function ContactRow({ contact, handle, onOpen }: RowProps) {
  const t = useT();
  const presence = useApp((state) => state.presenceByDid[normalizeDid(contact.did)]);
  const isMe = useApp((state) => sameDid(state.myIdentity?.did, contact.did));
  return (
    <ListRow
      avatar={<ContactAvatar contact={contact} size={44} online={presence === 'online'} />}
      title={contactDisplayName(contact) + (isMe ? t('contacts.meSuffix') : '')}
      second={handle ? `@${handle}` : <span className={styles.code}>{didShortCode(contact.did)}</span>}
      right={!contact.isGroup && presenceLabel(presence)}
      onPress={onOpen}
    />
  );
}
