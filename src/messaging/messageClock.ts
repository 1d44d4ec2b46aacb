/** Every id that this tab gives to a message comes from here: increasing, for as long as the clock is not set right. */
import { tabNumber } from '../device/tabNumber';
import { sharedNow } from '../foundation/clock';
import type { MessageId, Time } from '../foundation/records';
import { MESSAGE_ID_SKEW_MS } from '../protocol/messageEnvelope';

/** Those of one moment run ahead of the clock, a few milliseconds each. What is farther ahead came from a wrong clock. */
export const MOST_AHEAD_MS = 1_000;
/** Each has half as many numbers as the one before it. The last one's are shared by all that come after it. */
const MOST_TABS = 8;

/** No two tabs give the same number: the first has the odd ones, the second those that can be halved once, and so on. */
function firstOfTab(from: number, tab: number): number {
  const own = 2 ** Math.min(tab, MOST_TABS - 1);
  return Math.ceil((from - own) / (2 * own)) * 2 * own + own;
}

export function createMessageClock(now: () => number, tab?: () => number): () => MessageId {
  let last = 0;
  let lastTime = 0;
  return () => {
    const time = Math.floor(now());
    const wasSetRight = lastTime - time > MOST_AHEAD_MS;
    lastTime = time;
    const next = wasSetRight ? time : Math.max(time, last + 1);
    last = tab ? firstOfTab(next, tab()) : next;
    return last;
  };
}

/** A multiple of all tabs' steps, so that their numbers stay apart. */
const ROUND_MS = 4_096;

/**
 * The id by which others know a text. Receipts cover all lower ids, so it is higher than those of the user's former texts there, also after a
 * clock that was ahead has been set right.
 */
export const sharedIdBehind = (newest: MessageId, id: MessageId): MessageId =>
  id + ROUND_MS * Math.max(0, Math.ceil((newest + 1 - id) / ROUND_MS));

/**
 * An id for a signal, which has no row: between that of a message and the next one. Near either end the fraction would be lost to rounding,
 * and the signal would replace the message in the outbox.
 */
export const signalIdAfter = (id: MessageId): MessageId => id + 0.25 + Math.random() / 2;

/**
 * No message is from later than this. The device's own clock counts, too: the gateway's may have been set back since it took the message, and
 * its writer and readers would put it in different places.
 */
export const latestTime = (now: Time): Time => Math.max(now, Date.now()) + MESSAGE_ID_SKEW_MS;

/** The page's one clock. */
export const nextMessageId: () => MessageId = createMessageClock(sharedNow, tabNumber);
