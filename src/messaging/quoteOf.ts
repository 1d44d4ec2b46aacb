import type { AppState } from '../foundation/app';
import { cutText } from '../foundation/characters';
import { givenName } from '../foundation/displayNames';
import type { ChatMessage, Did } from '../foundation/records';
import { isFilePending } from '../protocol/messageContent';
import type { QuotedMessage } from '../protocol/messageEnvelope';
import { findContact } from './contactList';
import { messagesOf } from './conversations';
import { findMessage, type MessageName } from './messageReducers';
import { isFleeting } from './messageRules';
import { selectNamed } from './selectNamed';
import { messagePreviewText } from './wording/messagePreviewText';

export const QUOTE_LENGTH = 160;

type State = Pick<AppState, 'conversations' | 'contacts' | 'nicknames' | 'myIdentity'>;

/** Nobody's words stand in an answer for longer than in their own message. */
const mayBeTold = (message: ChatMessage, expireAfterSec = 0): boolean =>
  !isFleeting(message) && !(isFilePending(message) && expireAfterSec);

/**
 * The message that is being answered, as its reader sees it here, or `told` to the others. Of one that was unsent or has disappeared it
 * names only the writer.
 */
export function quoteOf(state: State, did: Did, name: Required<MessageName>, told?: 'told'): QuotedMessage {
  const messages = messagesOf(state.conversations, did);
  // One whose id stands for another message goes by that of its row.
  const message = findMessage(messages, name) ?? messages.find(({ id }) => id === name.msgId);
  const { myIdentity: me } = state;
  const contacts = selectNamed(state);
  const { isGroup, expireAfterSec } = findContact(contacts, did) ?? {};
  const isSeen = message && (told ? mayBeTold(message, expireAfterSec) : !message.recalled);
  const text = isSeen ? messagePreviewText(message, { isGroup, contacts, me }) : '';
  return {
    id: name.msgId,
    senderDid: name.author,
    senderName: givenName(name.author, contacts, me),
    text: cutText(text, QUOTE_LENGTH),
  };
}
