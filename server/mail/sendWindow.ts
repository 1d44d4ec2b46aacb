/**
 * Limits how many bytes are on their way to one client. A WebSocket ping is answered after everything that was sent before it. So the
 * answers show how fast the connection is, even if the app confirms nothing. Sending more than the connection can carry only fills buffers,
 * and the next message has to wait behind that.
 */
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';

const { bytes: MAX_BYTES_UNDER_WAY } = memoryLimits.mailUnderWay;
const INITIAL_SEND_WINDOW_BYTES = 1_000_000;
/** A smaller window would slow down fast connections with a long delay, such as those over a satellite. */
const MIN_SEND_WINDOW_BYTES = 128 * 1024;
/** If a ping takes longer than this, less is sent at once. */
const MAX_FAST_PING_MS = 250;

export function createSendWindow(connection: Pick<Connection, 'ping' | 'backlog'>, elapsed: () => number) {
  let window = INITIAL_SEND_WINDOW_BYTES;
  /** Bytes that were sent since the last ping that was answered. */
  let unansweredBytes = 0;
  let isPinging = false;

  return {
    /** Returns whether it is time for the next ping: early enough that a fast connection never has to wait for the answer. */
    add(bytes: number): boolean {
      unansweredBytes += bytes;
      return !isPinging && unansweredBytes > window / 2;
    },
    /** The number of bytes that may be sent now. At least 1, because a page always has at least one envelope. */
    room: () => Math.max(1, window - unansweredBytes),
    /** `extra`: how many bytes may be on their way to the client beyond the usual limit. */
    isFull: (extra = 0) => unansweredBytes >= window + extra || connection.backlog() > MAX_BYTES_UNDER_WAY,
    /** Sends a ping that covers everything sent before it. There is only one at a time. */
    sendPing(then: () => void) {
      if (isPinging) return;
      isPinging = true;
      const sentAt = elapsed();
      const coveredBytes = unansweredBytes;
      connection.ping(() => {
        isPinging = false;
        unansweredBytes -= coveredBytes;
        if (elapsed() - sentAt > MAX_FAST_PING_MS) window = Math.max(window / 2, MIN_SEND_WINDOW_BYTES);
        // The window only grows after large transfers, because small ones do not show how fast the connection is.
        else if (coveredBytes > window / 2) window = Math.min(2 * window, MAX_BYTES_UNDER_WAY);
        then();
      });
    },
  };
}
