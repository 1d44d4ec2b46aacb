import { Check, CheckCheck, SearchX, UsersRound } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp } from '../../foundation/app';
import { shorten } from '../../foundation/characters';
import { contactDisplayName, didFallbackName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { absencesFrom } from '../../messaging/absences';
import { findContact } from '../../messaging/contactList';
import { usePersonCodes } from '../../messaging/contacts/usePersonCodes';
import { messagesOf } from '../../messaging/conversations';
import { shownAt } from '../../messaging/messageOrder';
import { selectNamed } from '../../messaging/selectNamed';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { momentLabel } from '../../messaging/wording/timeLabels';
import { isInGap } from '../../protocol/controls/messageControls';
import { BottomSheet, ContactAvatar, EmptyState, ListRow, LongList, PillTabs, SearchField } from '../../ui';
import { readersOf } from '../row/readersOf';
import styles from './GroupReadReceiptModal.module.css';

const MAX_MESSAGE_PREVIEW_LENGTH_IN_READ_RECEIPTS = 90;
/** If at least this many members have read the message, or at least this many have not, both lists get a search field. */
const MIN_LENGTH_OF_READ_OR_UNREAD_LIST_FOR_SEARCH_FIELD = 6;

type Props = { did: Did; msgId: MessageId; onClose(): void };

/** Shows which members of a group have read a message. The list is updated while it is open. */
export function GroupReadReceiptModal({ did, msgId, onClose }: Props) {
  const t = useT();
  const contacts = useApp(selectNamed);
  const me = useApp((state) => state.myIdentity);
  const message = useApp((state) => messagesOf(state.conversations, did).find(({ id }) => id === msgId));
  if (!message) return null;
  const preview = messagePreviewText(message, { isGroup: true, contacts, me });
  return (
    <BottomSheet
      title={t('thread.readDetailsTitle')}
      second={`${shorten(preview, MAX_MESSAGE_PREVIEW_LENGTH_IN_READ_RECEIPTS)} · ${momentLabel(shownAt(message))}`}
      flush
      tall
      onClose={onClose}
    >
      <Readers message={message} did={did} />
    </BottomSheet>
  );
}

function Readers({ message, did }: { message: ChatMessage; did: Did }) {
  const t = useT();
  const contacts = useApp(selectNamed);
  const memberDids = useApp((state) => findContact(state.contacts, did)?.memberDids);
  const codeOf = usePersonCodes();
  const [tab, setTab] = useState<'read' | 'unread'>('read');
  const [query, setQuery] = useState('');
  const messages = useApp((state) => messagesOf(state.conversations, did));
  const { read, unread } = readersOf(message, memberDids);
  const absences = useMemo(() => absencesFrom(messages), [messages]);
  const lists = { read, unread: unread.filter((one) => !isInGap(absences(one), message.id)) };
  const people = lists[tab].map((one) => findContact(contacts, one) ?? { did: one, name: didFallbackName(one) });
  const wanted = query.trim().toLowerCase();
  const found = people.filter((one) =>
    `${contactDisplayName(one)}\n${codeOf(one.did)}\n${one.did}`.toLowerCase().includes(wanted),
  );
  const isRead = tab === 'read';
  return (
    <>
      <PillTabs
        label={t('thread.readDetailsTitle')}
        tabs={[
          { id: 'read', label: t('thread.tabRead'), count: lists.read.length },
          { id: 'unread', label: t('thread.tabUnread'), count: lists.unread.length },
        ]}
        active={tab}
        onSelect={(next) => {
          Haptics.light();
          setTab(next);
        }}
      />
      {Math.max(lists.read.length, lists.unread.length) >= MIN_LENGTH_OF_READ_OR_UNREAD_LIST_FOR_SEARCH_FIELD && (
        <SearchField
          className={styles.search}
          label={t('contacts.searchPlaceholder')}
          value={query}
          onChange={setQuery}
        />
      )}
      <LongList items={found}>
        {(one) => (
          <li key={one.did}>
            <ListRow
              avatar={<ContactAvatar contact={one} size={36} />}
              title={contactDisplayName(one)}
              second={<span className={styles.code}>{codeOf(one.did)}</span>}
              right={isRead ? <CheckCheck size={18} className={styles.read} /> : <Check size={18} />}
            />
          </li>
        )}
      </LongList>
      {!people.length && (
        <EmptyState
          icon={<UsersRound size={28} />}
          title={t(isRead ? 'thread.noMembersRead' : 'thread.allMembersRead')}
        />
      )}
      {people.length > 0 && !found.length && (
        <EmptyState icon={<SearchX size={28} />} title={t('thread.searchNoMatch', { q: query.trim() })} />
      )}
    </>
  );
}
