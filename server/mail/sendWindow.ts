/**
 * Limits how many bytes are on their way to one client. Clients answer a WebSocket ping after they have received everything before it. So
 * the answers show how fast the connection is, even if the app confirms nothing. If the gateway sent more than the connection can carry,
 * the bytes would only fill buffers, and a new message would have to wait behind them.
 */
import type { Connection } from '../connection';
import { memoryLimits } from '../memoryLimits';

const { bytes: MAX_BYTES_UNDER_WAY } = memoryLimits.mailUnderWay;
const INITIAL_SEND_WINDOW_TO_CLIENT_BYTES = 1_000_000;
/**
 * Even on a slow connection, this many bytes may be on their way. With fewer, connections that are fast but have a long delay, such as
 * those over a satellite, would be slowed down.
 */
const MIN_SEND_WINDOW_TO_CLIENT_BYTES = 128 * 1024;
/** If a client needs longer than this to answer a ping, the gateway lets fewer bytes be on their way to this client from then on. */
const MAX_PING_TIME_OF_FAST_CONNECTION_MS = 250;

export function createSendWindow(connection: Pick<Connection, 'ping' | 'backlog'>, elapsed: () => number) {
  let window = INITIAL_SEND_WINDOW_TO_CLIENT_BYTES;
  /** How many bytes were sent after the last ping that the client has answered. They may still be on their way. */
  let unansweredBytes = 0;
  let isPinging = false;

  return {
    /**
     * Counts sent bytes. Returns true if a ping has to be sent now, because half of the allowed bytes are on their way. On a fast
     * connection, the client answers before the other half is used up.
     */
    add(bytes: number): boolean {
      unansweredBytes += bytes;
      return !isPinging && unansweredBytes > window / 2;
    },
    /** How many bytes may be sent now. This is at least 1, because each page of envelopes has at least one, however large it is. */
    room: () => Math.max(1, window - unansweredBytes),
    /**
     * Whether so many bytes are on their way to the client that nothing more may be sent now. `extra` raises the limit by that many bytes.
     */
    isFull: (extra = 0) => unansweredBytes >= window + extra || connection.backlog() > MAX_BYTES_UNDER_WAY,
    /** Sends a ping, if none is unanswered. The answer proves that everything that was sent before it has arrived. */
    sendPing(then: () => void) {
      if (isPinging) return;
      isPinging = true;
      const sentAt = elapsed();
      const coveredBytes = unansweredBytes;
      connection.ping(() => {
        isPinging = false;
        unansweredBytes -= coveredBytes;
        if (elapsed() - sentAt > MAX_PING_TIME_OF_FAST_CONNECTION_MS)
          window = Math.max(window / 2, MIN_SEND_WINDOW_TO_CLIENT_BYTES);
        // If the client has answered quickly, more bytes may be on their way from now on. This is only done after a large transfer, because
        // a small one does not show how fast the connection is.
        else if (coveredBytes > window / 2) window = Math.min(2 * window, MAX_BYTES_UNDER_WAY);
        then();
      });
    },
  };
}
