/*
 * Lets the user pick a chat and forwards one or more messages to it. `ForwardPickerSheet` works
 * out which messages are still concerned, describes them in the heading and collects the chats
 * that can receive them. `Targets` lists these chats, narrows them down by the search text and
 * tells contacts of the same name apart by a code. Pressing a row forwards the messages at once,
 * without a further question.
 */
import { Search, Send } from 'lucide-react';
import { useMemo, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { cutText } from '../../foundation/characters';
import { sameDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Contact, Did } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { usePersonCodes } from '../../messaging/contacts/usePersonCodes';
import { conversationKind, readOnlyReasonOf } from '../../messaging/conversationKind';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { BottomSheet, ContactAvatar, EmptyState, ListRow, RowList, SearchField, Tag, useCloseLayer } from '../../ui';
import { useStillThere } from '../useStillThere';
import styles from './ForwardPickerSheet.module.css';

const MAX_FORWARDED_MESSAGE_PREVIEW_LENGTH = 120;
/** If there are more chats than this, their list does not fit on the screen and gets a search field. */
const MAX_CHATS_IN_FORWARD_PICKER_WITHOUT_SEARCH_FIELD = 8;

type Props = {
  /** The conversation from which the messages are forwarded. */
  did: Did;
  messages: readonly ChatMessage[];
  onClose(): void;
};

export function ForwardPickerSheet({ did, messages: opened, onClose }: Props) {
  const t = useT();
  // From here on only this list counts, and not `opened`: the heading, the number of messages and
  // the messages that are forwarded all come from it.
  const messages = useStillThere(did, opened, onClose);
  const contacts = useApp((state) => state.contacts);
  const me = useApp((state) => state.myIdentity);
  // A single message is previewed by its text, and several by their number, so three messages give
  // a count of 3. An empty list also takes the second way, but then nothing is rendered.
  const [first, ...others] = messages;
  const preview =
    first && !others.length
      ? messagePreviewText(first, { isGroup: findContact(contacts, did)?.isGroup, contacts, me })
      : t('multiSelect.selected', { count: messages.length });
  const groups = useApp((state) => state.groups);
  const blockedPeers = useApp((state) => state.blockedPeers);
  // Leaves out assistants, chats in which the user cannot write, and the conversation that the
  // messages come from. The number of chats that remain also decides the layout: from nine on, the
  // sheet is tall and has a search field.
  const targets = contacts.filter(
    (contact) =>
      conversationKind(contact) !== 'assistant' &&
      !readOnlyReasonOf({ groups, myIdentity: me, blockedPeers }, contact) &&
      !sameDid(contact.did, did),
  );
  if (!first) return null;
  return (
    <BottomSheet
      title={t('forward.title')}
      second={cutText(preview, MAX_FORWARDED_MESSAGE_PREVIEW_LENGTH)}
      flush
      tall={targets.length > MAX_CHATS_IN_FORWARD_PICKER_WITHOUT_SEARCH_FIELD}
      onClose={onClose}
    >
      {targets.length ? (
        <Targets targets={targets} messages={messages} />
      ) : (
        <EmptyState icon={<Send size={28} />} title={t('forward.empty')} />
      )}
    </BottomSheet>
  );
}

/**
 * Used both for searching and for finding equal names, so "Bea" and "bea" count as the same name.
 */
const searchedName = (contact: Contact) => contactDisplayName(contact).toLowerCase();

/** Names that two or more of these contacts have in common. */
function sharedNames(contacts: readonly Contact[]): ReadonlySet<string> {
  const seen = new Set<string>();
  // The size on the left is read before the name is added, so the two sizes are equal only if the
  // name was already there. For "bea", "lin", "bea" the comparisons are 0 and 1, 1 and 2, 2 and 2,
  // so only "bea" is kept.
  return new Set(contacts.map(searchedName).filter((name) => seen.size === seen.add(name).size));
}

function Targets({ targets, messages }: Pick<Props, 'messages'> & { targets: readonly Contact[] }) {
  const t = useT();
  const { messageActions } = useServices();
  const close = useCloseLayer();
  const [query, setQuery] = useState('');
  const wanted = query.trim().toLowerCase();
  const codeOf = usePersonCodes();
  // Look for contacts of the same name only once, and not again after each letter that the user types into the search field.
  const shared = useMemo(() => sharedNames(targets), [targets]);
  // Groups never get a code themselves, but their names are in `shared`, so a person with the same
  // name as a group does get one. As `shared` is made from all targets and not from `found`, a
  // code does not vanish when the search hides the other contact.
  const isNamesake = (contact: Contact) => !contact.isGroup && shared.has(searchedName(contact));
  // An empty search text is contained in each name, so the whole list is shown until the user
  // types something other than spaces.
  const found = targets.filter((contact) => searchedName(contact).includes(wanted));
  return (
    <>
      {targets.length > MAX_CHATS_IN_FORWARD_PICKER_WITHOUT_SEARCH_FIELD && (
        <SearchField className={styles.search} label={t('common.search')} value={query} onChange={setQuery} />
      )}
      {found.length ? (
        <RowList>
          {found.map((contact) => (
            <ListRow
              key={contact.did}
              avatar={<ContactAvatar contact={contact} size={40} />}
              title={contactDisplayName(contact)}
              second={isNamesake(contact) && <span className={styles.code}>{codeOf(contact.did)}</span>}
              marks={contact.isGroup && <Tag>{t('forward.groupTag')}</Tag>}
              onPress={() => {
                Haptics.medium();
                // The sheet closes without waiting until the messages have been forwarded.
                close();
                void messageActions.handleForwardTo(contact.did, messages);
              }}
            />
          ))}
        </RowList>
      ) : (
        <EmptyState icon={<Search size={28} />} title={t('thread.searchNoMatch', { q: query })} />
      )}
    </>
  );
}
