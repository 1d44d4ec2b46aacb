import { messageContent } from '../foundation/messageContent';
import { encodeRichMessage } from '../foundation/messageEnvelope';
import type { ChatMessage } from '../foundation/records';
import { sharedIdOf } from './messageReducers';

/** A message of the user's as it is sent again: an edited text stands in the thread without its envelope. */
export function wireTextOf(message: ChatMessage): string {
  const envelope = messageContent(message);
  return encodeRichMessage({
    ...envelope,
    id: envelope.id ?? sharedIdOf(message),
    expireAt: envelope.expireAt ?? message.expireAt,
  });
}
