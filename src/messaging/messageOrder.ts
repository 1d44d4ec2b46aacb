/** Sorts messages by time, then by data from their senders, so that all devices show the same order. */
import type { CausalEntry, ChatMessage, Did, MessageId, Time } from '../foundation/records';
import { MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS, type SendingDetails } from '../protocol/messageEnvelope';

/**
 * The id of a message is the time when it was written, in milliseconds. An id below this number cannot be a time, and its message is sorted
 * before all others.
 */
const MIN_MESSAGE_ID_THAT_IS_A_TIMESTAMP = 1e9;
/** If a message was sent long after it was written, it is sorted by the time of sending, minus this delay. */
const SORT_MESSAGE_SENT_LATE_BY_SENDING_TIME_MINUS_MS = 5_000;

/**
 * The time by which the writer and all readers sort a message. Usually this is its id, which is the time at which it was written. For a
 * message that was sent much later, it is a time shortly before the sending. Either way, messages of one person keep their order. The
 * writer's app sends this time with the message, because writer and readers may know different times of acceptance by the gateway.
 */
export const placeOf = (id: MessageId, leftAt: Time): Time =>
  Math.max(id, leftAt - SORT_MESSAGE_SENT_LATE_BY_SENDING_TIME_MINUS_MS);

/**
 * The time by which a message is sorted once the gateway has accepted it. `place` is the time from `placeOf`. If the gateway accepted the
 * message long after it was first sent, the message moves to shortly before the time of acceptance, because readers see it there.
 */
export const placeTaken = (place: Time, takenAt: Time): Time =>
  takenAt - place > MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS
    ? takenAt - 2 * SORT_MESSAGE_SENT_LATE_BY_SENDING_TIME_MINUS_MS
    : Math.min(place, takenAt);

type Placed = Pick<ChatMessage, 'id' | 'claimedId' | 'causalEntry'>;

/** The time by which a message is sorted. Usually, that is when it was written. */
export const shownAt = ({ id, claimedId = id, causalEntry }: Placed): number => causalEntry?.wallTime ?? claimedId;

/**
 * The place of a message that is sent again, when the gateway accepted it, and when it was last edited. Readers need this to show it like
 * the original.
 */
export const sendingDetailsOf = (row: ChatMessage): SendingDetails => ({
  place: shownAt(row) === (row.claimedId ?? row.id) ? undefined : shownAt(row),
  takenAt: row.takenAt,
  editedAt: row.isEdited ? row.editedAt : undefined,
});

/** True for a message of the user that the gateway has not accepted yet. It is shown below all other messages. */
export const isWaiting = ({ isSelf, isSystem, recalled, status, takenAt }: ChatMessage) =>
  status === 'sending' && isSelf && !isSystem && !recalled && takenAt === undefined;

function wallTime(message: ChatMessage): number {
  if (isWaiting(message)) return Number.MAX_SAFE_INTEGER;
  const time = shownAt(message);
  return time > MIN_MESSAGE_ID_THAT_IS_A_TIMESTAMP ? time : 0;
}

const senderOf = ({ causalEntry, senderDid = '' }: ChatMessage): Did => causalEntry?.senderDid ?? senderDid;

/** Data by which a message is sorted at the time `place`, and not at the time in its id. */
export const standingAt = (place: Time, senderDid: Did): CausalEntry => ({
  wallTime: place,
  logicalCounter: 0,
  senderDid,
});

export function compareMessages(a: ChatMessage, b: ChatMessage): number {
  const order =
    wallTime(a) - wallTime(b) || (a.causalEntry?.logicalCounter ?? 0) - (b.causalEntry?.logicalCounter ?? 0);
  if (order) return order;
  const [first, second] = [senderOf(a), senderOf(b)];
  if (first !== second) return first < second ? -1 : 1;
  return (a.claimedId ?? a.id) - (b.claimedId ?? b.id) || a.id - b.id;
}

export const sortMessagesCausally = (messages: readonly ChatMessage[]): ChatMessage[] =>
  [...messages].sort(compareMessages);

/** Replaces the message at `index`. Sorts the list only if the new message would be in the wrong place. */
export function withRow(messages: readonly ChatMessage[], index: number, row: ChatMessage): ChatMessage[] {
  const changed = messages.with(index, row);
  const [above, below] = [messages[index - 1], messages[index + 1]];
  const isInPlace = (!above || compareMessages(above, row) < 0) && (!below || compareMessages(row, below) < 0);
  return isInPlace ? changed : sortMessagesCausally(changed);
}

/** Merges two lists of messages. If both contain a message, the fields of the incoming one win. */
export function mergeCausalStreams(existing: readonly ChatMessage[], incoming: readonly ChatMessage[]): ChatMessage[] {
  const byId = new Map(existing.map((message) => [message.id, message]));
  for (const message of incoming) byId.set(message.id, { ...byId.get(message.id), ...message });
  return sortMessagesCausally([...byId.values()]);
}
