/** Creates the ids of this tab's messages. They always increase, except after a clock that was ahead is corrected. */
import { tabNumber } from '../device/tabNumber';
import { sharedNow } from '../foundation/clock';
import type { MessageId, Time } from '../foundation/records';
import { MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS } from '../protocol/messageEnvelope';

/**
 * How far message ids may run ahead of the clock, as when the user sends many messages quickly. If they are further ahead, the clock was
 * set back.
 */
export const MIN_CLOCK_CORRECTION_THAT_LOWERS_MESSAGE_IDS_MS = 1_000;
/**
 * The number of open tabs that have message ids of their own, so that no two of them use the same id. Further tabs share the ids of the
 * last one.
 */
const MAX_BROWSER_TABS_WITH_SEPARATE_MESSAGE_IDS = 8;

/**
 * The first id from `from` on that belongs to this tab. The first tab has the odd numbers. The second has those that can be halved exactly
 * once, the third those that can be halved exactly twice, and so on.
 */
function firstOfTab(from: number, tab: number): number {
  const own = 2 ** Math.min(tab, MAX_BROWSER_TABS_WITH_SEPARATE_MESSAGE_IDS - 1);
  return Math.ceil((from - own) / (2 * own)) * 2 * own + own;
}

export function createMessageClock(now: () => number, tab?: () => number): () => MessageId {
  let last = 0;
  let lastTime = 0;
  return () => {
    const time = Math.floor(now());
    const wasSetRight = lastTime - time > MIN_CLOCK_CORRECTION_THAT_LOWERS_MESSAGE_IDS_MS;
    lastTime = time;
    const next = wasSetRight ? time : Math.max(time, last + 1);
    last = tab ? firstOfTab(next, tab()) : next;
    return last;
  };
}

/**
 * Each tab creates ids that no other tab creates. If a tab adds this number to one of its ids, the result is again an id that only this tab
 * creates.
 */
const RAISE_TOO_LOW_MESSAGE_ID_BY_MULTIPLES_OF = 4_096;

/**
 * The id by which others know a message. Receipts cover all lower ids, so it is always higher than those of the user's earlier messages in
 * this conversation, even if the clock was ahead and has been corrected.
 */
export const sharedIdAfter = (newest: MessageId, id: MessageId): MessageId =>
  id +
  RAISE_TOO_LOW_MESSAGE_ID_BY_MULTIPLES_OF *
    Math.max(0, Math.ceil((newest + 1 - id) / RAISE_TOO_LOW_MESSAGE_ID_BY_MULTIPLES_OF));

/**
 * An id for a signal about a message: between that message's id and the next one. It stays away from both ends, because rounding would
 * otherwise make it the message's own id, and the signal would replace the message in the outbox.
 */
export const signalIdAfter = (id: MessageId): MessageId => id + 0.25 + Math.random() / 2;

/**
 * The latest time that a message may have: the gateway's time or this device's own, whichever is later, plus a tolerance. With the
 * gateway's time alone, writer and readers would see a message in different places after the gateway's clock was set back.
 */
export const latestTime = (now: Time): Time => Math.max(now, Date.now()) + MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS;

export const nextMessageId: () => MessageId = createMessageClock(sharedNow, tabNumber);
