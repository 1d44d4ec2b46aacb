/** The rows of texts that wait in the outbox. */
import type { ChatMessage, Conversations, Did, Identity, MessageId, Time } from '../../foundation/records';
import { isFilePending } from '../../protocol/messageContent';
import { decodeEnvelope, envelopeExpiry } from '../../protocol/messageEnvelope';
import { changeRows } from '../changeRows';
import { appendMessages, messagesOf } from '../conversations';
import { placeOf, placeTaken, standingAt } from '../messageOrder';
import { ownRow } from '../ownRow';
import type { EntryState } from './entryState';

/** What is read here of the entries in the outboxes. */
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

/** What the row of a text says. */
export const saidBy = ({ text, editedAt }: Pick<Waiting, 'text' | 'editedAt'>): Partial<ChatMessage> => ({
  text,
  expireAt: envelopeExpiry(text),
  ...(editedAt && { editedAt }),
});

/**
 * Whether a page ended before it stored in the row what had become of its text: the upload was over, or the text was edited. What was
 * said since then is on its way, too.
 */
const isBehind = (row: ChatMessage, { text, editedAt = 0 }: Waiting): boolean =>
  !row.recalled &&
  !isFilePending({ text }) &&
  (row.editedAt ?? 0) <= editedAt &&
  decodeEnvelope(row.text).body !== decodeEnvelope(text).body;

/**
 * A page can end when a text already waits in the outbox, and its row is not stored yet. The text goes out all the same, so its
 * row comes back.
 */
export function withWaiting(conversations: Conversations, waiting: readonly Waiting[], me: Identity): Conversations {
  let result = conversations;
  for (const entry of waiting) {
    const { id, conversationId: did, text, notify, isGivenUp, state, leftAt } = entry;
    // A signal has no row.
    if (notify === false) continue;
    const there = messagesOf(result, did).find((message) => message.isSelf && message.id === id);
    if (there && isBehind(there, entry)) result = changeRows(result, [{ did, id, to: saidBy(entry) }]);
    if (there) continue;
    const row = { ...ownRow(me, id, text), ...saidBy(entry) };
    const takenAt = state?.name === 'taken' ? state.at : undefined;
    const status = isGivenUp ? 'failed' : takenAt ? 'sent' : row.status;
    const causalEntry = takenAt && leftAt && standingAt(placeTaken(placeOf(id, leftAt), takenAt), me.did);
    result = appendMessages(result, did, { ...row, status, takenAt, causalEntry: causalEntry || row.causalEntry });
  }
  return result;
}
