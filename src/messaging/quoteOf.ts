import type { AppState } from '../foundation/app';
import { cutText } from '../foundation/characters';
import { givenName } from '../foundation/displayNames';
import type { ChatMessage, Did } from '../foundation/records';
import { isFilePending } from '../protocol/messageContent';
import type { QuotedMessage } from '../protocol/messageEnvelope';
import { findContact } from './contactList';
import { messagesOf } from './conversations';
import { canBeNamed, findMessage, type MessageName, sharedIdOf } from './messageReducers';
import { isTemporary } from './messageRules';
import { selectNamed } from './selectNamed';
import { messagePreviewText } from './wording/messagePreviewText';

export const MAX_CHARACTERS_OF_QUOTED_MESSAGE = 160;

type State = Pick<AppState, 'conversations' | 'contacts' | 'nicknames' | 'myIdentity'>;

/** Whether others may get this message's text in a quote. Text that will disappear may not, because the quote would stay. */
const mayBeTold = (message: ChatMessage, expireAfterSec = 0): boolean =>
  !isTemporary(message) && !(isFilePending(message) && expireAfterSec);

/**
 * Creates the quote for a reply as this device shows it, or, with `told`, as it is sent to others: without text that will disappear. The
 * quote of an unsent or expired message contains only its writer.
 */
export function quoteOf(state: State, did: Did, name: Required<MessageName>, told?: 'told'): QuotedMessage {
  const messages = messagesOf(state.conversations, did);
  // If no message is known to others by this id, search for the message that has this id on this device.
  const message = findMessage(messages, name) ?? messages.find(({ id }) => id === name.msgId);
  const { myIdentity: me } = state;
  const contacts = selectNamed(state);
  const { isGroup, expireAfterSec } = findContact(contacts, did) ?? {};
  const isSeen = message && (told ? mayBeTold(message, expireAfterSec) : !message.recalled);
  const text = isSeen ? messagePreviewText(message, { isGroup, contacts, me }) : '';
  return {
    id: message && canBeNamed(messages, message) ? sharedIdOf(message) : name.msgId,
    senderDid: name.author,
    senderName: givenName(name.author, contacts, me),
    text: cutText(text, MAX_CHARACTERS_OF_QUOTED_MESSAGE),
  };
}
