/**
 * How much may be on its way to one client. A WebSocket ping is answered behind all that was sent before it, so the answers tell what the
 * line carries, even if the app confirms nothing. More than that only fills buffers, and the next message waits behind it.
 */
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';

const { bytes: MOST_UNDER_WAY } = memoryLimits.mailUnderWay;
const FIRST_WINDOW = 1_000_000;
/** Less would slow down lines that are quick but long, such as those over a satellite. */
const LEAST_WINDOW = 128 * 1024;
/** A line that takes longer for all that is on its way gets less. */
const QUICK_MS = 250;

export function createLinePace(connection: Pick<Connection, 'ping' | 'backlog'>, elapsed: () => number) {
  let window = FIRST_WINDOW;
  /** Bytes sent since the last ping that was answered. */
  let unproven = 0;
  let isAsking = false;

  return {
    /** Answers whether it is time to ask for a proof: soon enough that a quick line never stands still. */
    add(bytes: number): boolean {
      unproven += bytes;
      return !isAsking && unproven > window / 2;
    },
    /** For one letter at least. */
    room: () => Math.max(1, window - unproven),
    /** `extra`: what may go ahead of the rest has room for so many more bytes. */
    isFull: (extra = 0) => unproven >= window + extra || connection.backlog() > MOST_UNDER_WAY,
    /** One ping at a time, for all that was sent before it. */
    askForProof(then: () => void) {
      if (isAsking) return;
      isAsking = true;
      const askedAt = elapsed();
      const proven = unproven;
      connection.ping(() => {
        isAsking = false;
        unproven -= proven;
        if (elapsed() - askedAt > QUICK_MS) window = Math.max(window / 2, LEAST_WINDOW);
        // A line that carried little says nothing about more.
        else if (proven > window / 2) window = Math.min(2 * window, MOST_UNDER_WAY);
        then();
      });
    },
  };
}
