/** Adds messages to their conversation again if they are only in the outbox. */
import type { ChatMessage, Conversations, Did, Identity, MessageId, Time } from '../../foundation/records';
import { isFilePending } from '../../protocol/messageContent';
import { decodeEnvelope } from '../../protocol/messageEnvelope';
import { changeRows } from '../changeRows';
import { appendMessages, messagesOf } from '../conversations';
import { createOwnMessage } from '../createOwnMessage';
import { placeOf, placeTaken, standingAt } from '../messageOrder';
import type { EntryState } from './entryState';

/** The fields of an outbox entry from which its message can be restored. */
type Waiting = {
  id: MessageId;
  conversationId: Did;
  text: string;
  notify?: false;
  editedAt?: number;
  isGivenUp?: true;
  state?: EntryState;
  leftAt?: Time;
};

/** The fields of a message that are taken from its outbox entry. */
export function contentFromEntry({ id, text, editedAt }: Pick<Waiting, 'id' | 'text' | 'editedAt'>) {
  const { id: sharedId = id, expireAt } = decodeEnvelope(text);
  return {
    text,
    expireAt,
    ...(sharedId !== id && { claimedId: sharedId }),
    ...(editedAt && { editedAt }),
  } satisfies Partial<ChatMessage>;
}

/**
 * Whether the outbox has a newer version of the message than the conversation, for example because the page was closed before it stored an
 * edit. A newer edit in the conversation stays, because it will be sent as well.
 */
const isOutdated = (row: ChatMessage, { text, editedAt = 0 }: Waiting): boolean =>
  !row.recalled &&
  !isFilePending({ text }) &&
  (row.editedAt ?? 0) <= editedAt &&
  decodeEnvelope(row.text).body !== decodeEnvelope(text).body;

/**
 * Adds waiting messages that are missing in their conversation. That happens if the page was closed when only the outbox entry was
 * stored. The message will be sent, so the user has to see it.
 */
export function withWaitingMessages(
  conversations: Conversations,
  waiting: readonly Waiting[],
  me: Identity,
): Conversations {
  let result = conversations;
  for (const entry of waiting) {
    const { id, conversationId: did, text, notify, isGivenUp, state, leftAt } = entry;
    // Signals are not listed in the conversation, so there is nothing to add.
    if (notify === false) continue;
    const there = messagesOf(result, did).find((message) => message.isSelf && message.id === id);
    if (there && isOutdated(there, entry)) result = changeRows(result, [{ did, id, to: contentFromEntry(entry) }]);
    if (there) continue;
    const row = { ...createOwnMessage(me, id, text), ...contentFromEntry(entry) };
    const takenAt = state?.name === 'taken' ? state.at : undefined;
    const status = isGivenUp ? 'failed' : takenAt ? 'sent' : row.status;
    const causalEntry = takenAt && leftAt && standingAt(placeTaken(placeOf(id, leftAt), takenAt), me.did);
    result = appendMessages(result, did, { ...row, status, takenAt, causalEntry: causalEntry || row.causalEntry });
  }
  return result;
}
