/** The order of messages: by time, then by what their senders say, so that all devices agree. */
import type { ChatMessage } from '../foundation/records';

/** Smaller ids are no times: such a message stands before all others. */
const FIRST_REAL_TIME = 1e9;

const wallTime = (message: ChatMessage): number =>
  message.causalEntry?.wallTime ?? (message.id > FIRST_REAL_TIME ? message.id : 0);

function compare(a: ChatMessage, b: ChatMessage): number {
  const sender = (message: ChatMessage) => message.causalEntry?.senderDid ?? message.senderDid ?? '';
  return (
    wallTime(a) - wallTime(b) ||
    (a.causalEntry?.logicalCounter ?? 0) - (b.causalEntry?.logicalCounter ?? 0) ||
    // Nearly always decided by now; comparing texts by locale is slow.
    (sender(a) === sender(b) ? 0 : sender(a).localeCompare(sender(b))) ||
    a.id - b.id
  );
}

const sortMessagesCausally = (messages: readonly ChatMessage[]): ChatMessage[] => [...messages].sort(compare);

/** Each id once; the fields of an incoming copy win. */
function mergeCausalStreams(existing: readonly ChatMessage[], incoming: readonly ChatMessage[]): ChatMessage[] {
  const byId = new Map(existing.map((message) => [message.id, message]));
  for (const message of incoming) byId.set(message.id, { ...byId.get(message.id), ...message });
  return sortMessagesCausally([...byId.values()]);
}

export const CausalClock = { compare, sortMessagesCausally, mergeCausalStreams };
