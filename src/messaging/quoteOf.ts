import type { AppState } from '../foundation/app';
import { cutText } from '../foundation/characters';
import { givenName } from '../foundation/displayNames';
import type { Did } from '../foundation/records';
import type { QuotedMessage } from '../protocol/messageEnvelope';
import { findContact } from './contactList';
import { messagesOf } from './conversations';
import { findMessage, type MessageName } from './messageReducers';
import { selectNamed } from './selectNamed';
import { messagePreviewText } from './wording/messagePreviewText';

export const QUOTE_LENGTH = 160;

type State = Pick<AppState, 'conversations' | 'contacts' | 'nicknames' | 'myIdentity'>;

/** What an answer says of the message that it answers. Of one that was unsent or has disappeared it names only the writer. */
export function quoteOf(state: State, did: Did, name: Required<MessageName>): QuotedMessage {
  const messages = messagesOf(state.conversations, did);
  // One whose id stands for another message goes by that of its row.
  const message = findMessage(messages, name) ?? messages.find(({ id }) => id === name.msgId);
  const { myIdentity: me } = state;
  const contacts = selectNamed(state);
  const isGroup = findContact(contacts, did)?.isGroup;
  const text = message && !message.recalled ? messagePreviewText(message, { isGroup, contacts, me }) : '';
  return {
    id: name.msgId,
    senderDid: name.author,
    senderName: givenName(name.author, contacts, me),
    text: cutText(text, QUOTE_LENGTH),
  };
}
