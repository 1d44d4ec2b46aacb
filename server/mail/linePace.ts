/**
 * Limits how many bytes are on their way to one client. A WebSocket ping is answered after everything that was sent before it. So the
 * answers show how fast the connection is, even if the app confirms nothing. Sending more than that only fills buffers, and the next
 * message has to wait behind it.
 */
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';

const { bytes: MOST_UNDER_WAY } = memoryLimits.mailUnderWay;
const FIRST_WINDOW = 1_000_000;
/** A smaller window would slow down fast connections with a long delay, such as those over a satellite. */
const LEAST_WINDOW = 128 * 1024;
/** If a ping takes longer than this, less is sent at once. */
const QUICK_MS = 250;

export function createLinePace(connection: Pick<Connection, 'ping' | 'backlog'>, elapsed: () => number) {
  let window = FIRST_WINDOW;
  /** Bytes that were sent since the last ping that was answered. */
  let unproven = 0;
  let isAsking = false;

  return {
    /** Returns whether it is time for the next ping: early enough that a fast connection never has to wait for the answer. */
    add(bytes: number): boolean {
      unproven += bytes;
      return !isAsking && unproven > window / 2;
    },
    /** The number of bytes that may be sent now. At least 1, because a page always has at least one envelope. */
    room: () => Math.max(1, window - unproven),
    /** `extra`: how many bytes may be on their way beyond the usual limit. */
    isFull: (extra = 0) => unproven >= window + extra || connection.backlog() > MOST_UNDER_WAY,
    /** Sends a ping that covers everything sent before it. There is only one at a time. */
    askForProof(then: () => void) {
      if (isAsking) return;
      isAsking = true;
      const askedAt = elapsed();
      const proven = unproven;
      connection.ping(() => {
        isAsking = false;
        unproven -= proven;
        if (elapsed() - askedAt > QUICK_MS) window = Math.max(window / 2, LEAST_WINDOW);
        // The window only grows after large transfers, because small ones do not show how fast the connection is.
        else if (proven > window / 2) window = Math.min(2 * window, MOST_UNDER_WAY);
        then();
      });
    },
  };
}
