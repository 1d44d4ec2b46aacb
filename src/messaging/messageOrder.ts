/** The order of messages: by time, then by what their senders say, so that all devices agree. */
import type { CausalEntry, ChatMessage, Did, MessageId, Time } from '../foundation/records';
import { MESSAGE_ID_SKEW_MS, type Passage } from '../protocol/messageEnvelope';

/** Smaller ids are no times: such a message stands before all others. */
const FIRST_REAL_TIME = 1e9;
/** So long before it left a message may stand: its writer saw it there at once. */
const MOST_EARLIER_MS = 5_000;

/**
 * Where a message stands, for its writer and all readers: by its id, which never changes, but hardly earlier than it first left. Both only
 * grow with what one person writes, so their messages keep their order, however long some of them waited. It travels with the message:
 * a gateway may take a message several times, and then writer and readers hear of different times.
 */
export const placeOf = (id: MessageId, leftAt: Time): Time => Math.max(id, leftAt - MOST_EARLIER_MS);

/**
 * The same once the gateway has taken it. If that was long after it left, it stands where it was taken, since its readers would not see it
 * farther above: in front of what its writer sent after it.
 */
export const placeTaken = (place: Time, takenAt: Time): Time =>
  takenAt - place > MESSAGE_ID_SKEW_MS ? takenAt - 2 * MOST_EARLIER_MS : Math.min(place, takenAt);

type Placed = Pick<ChatMessage, 'id' | 'claimedId' | 'causalEntry'>;

/** When it was written, as far as this device knows. */
export const shownAt = ({ id, claimedId = id, causalEntry }: Placed): number => causalEntry?.wallTime ?? claimedId;

/** What its readers have to know of a message that was sent before. */
export const passageOf = (row: ChatMessage): Passage => ({
  place: shownAt(row) === (row.claimedId ?? row.id) ? undefined : shownAt(row),
  takenAt: row.takenAt,
  editedAt: row.isEdited ? row.editedAt : undefined,
});

/** The gateway has yet to take it, and others may write before that. */
export const isWaiting = ({ isSelf, isSystem, recalled, status, takenAt }: ChatMessage) =>
  status === 'sending' && isSelf && !isSystem && !recalled && takenAt === undefined;

function wallTime(message: ChatMessage): number {
  if (isWaiting(message)) return Number.MAX_SAFE_INTEGER;
  const time = shownAt(message);
  return time > FIRST_REAL_TIME ? time : 0;
}

const senderOf = ({ causalEntry, senderDid = '' }: ChatMessage): Did => causalEntry?.senderDid ?? senderDid;

/** For a message that stands elsewhere than its id says. */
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

/** Puts a changed row in place of the one at `index`. The others are sorted only where it no longer stands between its neighbours. */
export function withRow(messages: readonly ChatMessage[], index: number, row: ChatMessage): ChatMessage[] {
  const changed = messages.with(index, row);
  const [above, below] = [messages[index - 1], messages[index + 1]];
  const isInPlace = (!above || compareMessages(above, row) < 0) && (!below || compareMessages(row, below) < 0);
  return isInPlace ? changed : sortMessagesCausally(changed);
}

/** Each id once; the fields of an incoming copy win. */
export function mergeCausalStreams(existing: readonly ChatMessage[], incoming: readonly ChatMessage[]): ChatMessage[] {
  const byId = new Map(existing.map((message) => [message.id, message]));
  for (const message of incoming) byId.set(message.id, { ...byId.get(message.id), ...message });
  return sortMessagesCausally([...byId.values()]);
}
