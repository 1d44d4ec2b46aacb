/** Takes disappearing messages away when their time has come, and at once when the page is seen again. */
import { sharedNow } from '../../foundation/clock';
import { dropExpiredMessages } from '../../foundation/expiry';
import type { Conversations } from '../../foundation/records';
import type { App } from '../services';

const TICK_MS = 1_000;

/** When the next message disappears, per unchanged conversation. */
const nextExpiry = new WeakMap<Conversations[string], number>();

/**
 * Messages without an expiry are skipped: 5000, none and 3000 give 3000. If none expires, the
 * result is Infinity, which is never due. The cache is keyed by the array itself, so a changed
 * conversation has to be a new array.
 */
function earliestExpiry(messages: Conversations[string]): number {
  let earliest = nextExpiry.get(messages);
  if (earliest === undefined) {
    earliest = messages.reduce(
      (min, { expireAt }) => (expireAt ? Math.min(min, expireAt) : min),
      Number.POSITIVE_INFINITY,
    );
    nextExpiry.set(messages, earliest);
  }
  return earliest;
}

export function withoutExpired(conversations: Conversations, now: number): Conversations {
  const due = Object.entries(conversations).filter(([, messages]) => earliestExpiry(messages) <= now);
  // Returns the same object if nothing is due, so a tick without expired messages creates no new
  // state.
  if (!due.length) return conversations;
  return {
    ...conversations,
    ...Object.fromEntries(due.map(([did, messages]) => [did, dropExpiredMessages(messages, now)])),
  };
}

export function sweepExpired({ store }: App): () => void {
  // Does nothing while the page is hidden. The visibility event runs the same function, so overdue
  // messages go at once when the page shows again.
  const tick = () => document.hidden || store.set('conversations', (all) => withoutExpired(all, sharedNow()));
  const timer = setInterval(tick, TICK_MS);
  document.addEventListener('visibilitychange', tick);
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', tick);
  };
}
