/** The order of messages: by time, then by what their senders say, so that all devices agree. */
import { type SharedClock, sharedClock } from '../foundation/clock';
import type { ChatMessage, Did, MessageId } from '../foundation/records';
import { MESSAGE_ID_SKEW_MS } from '../protocol/messageEnvelope';

/** Smaller ids are no times: such a message stands before all others. */
const FIRST_REAL_TIME = 1e9;

function wallTime({ id, claimedId = id, causalEntry }: ChatMessage): number {
  if (causalEntry) return causalEntry.wallTime;
  // One that gave way to another of the same moment stands where its sender has it, too. Farther off, the claim was wrong.
  const time = Math.abs(claimedId - id) <= MESSAGE_ID_SKEW_MS ? claimedId : id;
  return time > FIRST_REAL_TIME ? time : 0;
}

const senderOf = ({ causalEntry, senderDid = '' }: ChatMessage): Did => causalEntry?.senderDid ?? senderDid;

/** So far the clocks of devices may differ. What is closer stands by its id, since its writer has it there. */
const DIFFERENCE_MS = 5_000;

/**
 * For one that stands elsewhere than its id says, since the gateway's clock is wrong, or its writer's: nobody has written later than the
 * gateway had it. Below what is said until then it would drive that out of a full conversation.
 */
export function causalEntryOf(
  id: MessageId,
  senderDid: Did,
  clock: Pick<SharedClock, 'placeOf'> = sharedClock,
  takenAt = id,
) {
  const wallTime = clock.placeOf(id - takenAt > DIFFERENCE_MS ? takenAt : id);
  return wallTime === id ? undefined : { wallTime, logicalCounter: 0, senderDid };
}

/** When it was written, as far as this device knows: a gateway's clock may have been wrong. */
export const shownAt = ({ id, causalEntry }: Pick<ChatMessage, 'id' | 'causalEntry'>): number =>
  causalEntry?.wallTime ?? id;

export function compareMessages(a: ChatMessage, b: ChatMessage): number {
  const order =
    wallTime(a) - wallTime(b) || (a.causalEntry?.logicalCounter ?? 0) - (b.causalEntry?.logicalCounter ?? 0);
  if (order) return order;
  const [first, second] = [senderOf(a), senderOf(b)];
  return first === second ? a.id - b.id : first < second ? -1 : 1;
}

export const sortMessagesCausally = (messages: readonly ChatMessage[]): ChatMessage[] =>
  [...messages].sort(compareMessages);

/** Each id once; the fields of an incoming copy win. */
export function mergeCausalStreams(existing: readonly ChatMessage[], incoming: readonly ChatMessage[]): ChatMessage[] {
  const byId = new Map(existing.map((message) => [message.id, message]));
  for (const message of incoming) byId.set(message.id, { ...byId.get(message.id), ...message });
  return sortMessagesCausally([...byId.values()]);
}
