/** Every id that this tab gives to a message comes from here: increasing, for as long as the clock is not set right. */
import { sharedNow } from '../foundation/clock';
import type { MessageId } from '../foundation/records';

/** Those of one moment run ahead of the clock, a millisecond each. What is farther ahead came from a wrong clock. */
export const MOST_AHEAD_MS = 1_000;

export function createMessageClock(now: () => number): () => MessageId {
  let last = 0;
  return () => {
    const time = Math.floor(now());
    last = last - time > MOST_AHEAD_MS ? time : Math.max(time, last + 1);
    return last;
  };
}

/** The page's one clock. */
export const nextMessageId: () => MessageId = createMessageClock(sharedNow);
