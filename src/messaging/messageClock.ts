/** Every id that this tab gives to a message comes from here: increasing, never twice the same, whatever the clock does. */
import { sharedNow } from '../foundation/clock';
import type { MessageId } from '../foundation/records';

export function createMessageClock(now: () => number): () => MessageId {
  let last = 0;
  return () => {
    last = Math.max(Math.floor(now()), last + 1);
    return last;
  };
}

/** The page's one clock. */
export const nextMessageId: () => MessageId = createMessageClock(sharedNow);
