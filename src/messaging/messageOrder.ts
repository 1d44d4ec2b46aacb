/** The order of messages: by time, then by what their senders say, so that all devices agree. */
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
 * For a message whose id is later than the time at which the gateway took it, because its writer's clock was fast: it stands at that time. By
 * its id it would stand below the answers to it.
 */
export const causalEntryOf = (id: MessageId, senderDid: Did, takenAt: number) =>
  id - takenAt > DIFFERENCE_MS ? { wallTime: takenAt, logicalCounter: 0, senderDid } : undefined;

/** When it was written, as far as this device knows. */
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
