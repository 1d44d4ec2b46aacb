/**
 * Knows which envelopes have reached the gateway. The gateway answers a heartbeat after it has stored or delivered everything that was sent
 * before it on the same socket, so the answer confirms all of that. Heartbeats also tell the gateway which deliveries this device has
 * stored.
 */
import { envelopeIdOf, type PendingRequest, type ReliableRequest } from './connectionRequest';
import type { Pong } from './GatewayEventParser';
import type { GatewayPorts } from './gatewayPorts';

/**
 * After sending envelopes, the app sends a heartbeat to get them confirmed. Such heartbeats are at least this far apart, so that one serves
 * several envelopes.
 */
const MIN_INTERVAL_BETWEEN_HEARTBEATS_TO_GET_ENVELOPES_CONFIRMED_MS = 100;

/** Whether the gateway's answers say when it accepted this request. They do so only for messages and for important signals (`service`). */
const hasAcceptanceTime = (request: ReliableRequest) =>
  'envelope' in request && (request.envelope.notify !== false || request.envelope.service === true);

export function createHeartbeatReceipts({ now, setTimer }: Pick<GatewayPorts, 'now' | 'setTimer'>, beat: () => void) {
  /**
   * Requests that the gateway has not confirmed, in the order of sending. `after` is the time of the last heartbeat before the request: the
   * answer to any later heartbeat confirms the request.
   */
  let unconfirmed: { pending: PendingRequest; after: number }[] = [];
  /** Ids of unconfirmed envelopes that must not be sent again, for example because the user has deleted their message. */
  let withdrawn: readonly string[] = [];
  /**
   * Ids of deliveries that this device has stored, each with the time of the heartbeat that reported this to the gateway. Null if it was
   * not reported yet.
   */
  const saved = new Map<string, number | null>();
  let lastStamp = 0;
  let askedAt = 0;
  let asking = false;

  function requestHeartbeat() {
    if (asking) return;
    asking = true;
    const run = () => {
      asking = false;
      beat();
    };
    const waitMs = Math.min(
      askedAt + MIN_INTERVAL_BETWEEN_HEARTBEATS_TO_GET_ENVELOPES_CONFIRMED_MS - now(),
      MIN_INTERVAL_BETWEEN_HEARTBEATS_TO_GET_ENVELOPES_CONFIRMED_MS,
    );
    // If the heartbeat may be sent at once, do not use a timer, because in a hidden page even a short timer takes a
    // second.
    if (waitMs > 0) setTimer(run, waitMs);
    else queueMicrotask(run);
  }

  return {
    /**
     * Returns the data of the next heartbeat. Each heartbeat gets a different time. The gateway repeats this time in its answer, which
     * shows what was sent before the heartbeat.
     */
    nextHeartbeat() {
      askedAt = now();
      lastStamp = Math.max(askedAt, lastStamp + 1);
      const names = [...saved].filter(([, stamp]) => stamp === null).map(([id]) => id);
      for (const id of names) saved.set(id, lastStamp);
      return { client_timestamp: lastStamp, saved: names };
    },

    wrote(pending: PendingRequest) {
      unconfirmed.push({ pending, after: lastStamp });
      requestHeartbeat();
    },

    confirmSaved(deliveryIds: readonly string[]) {
      for (const id of deliveryIds) saved.set(id, null);
      if (deliveryIds.length) requestHeartbeat();
    },

    pong({ clientTimestamp: stamp, gatewayTime, refused, taken }: Pong) {
      const arrived = unconfirmed.filter(({ after }) => after < stamp);
      unconfirmed = unconfirmed.slice(arrived.length);
      for (const [id, named] of saved) if (named !== null && named <= stamp) saved.delete(id);
      const answeredAt = (gatewayTime?.isDoubted || gatewayTime?.ts) ?? true;
      for (const { pending } of arrived) {
        const id = envelopeIdOf(pending.request);
        // If the gateway's answer names no time for a message, the gateway did not trust its own clock when it accepted that message. Then
        // the time of the message stays unknown.
        const takenAt = taken.get(id) ?? (hasAcceptanceTime(pending.request) || answeredAt);
        pending.onResult?.(!refused.includes(id) && takenAt);
      }
    },

    /**
     * Call this when the connection is lost. The gateway may not have received the last heartbeats, so this device reports once more which
     * deliveries it has stored.
     */
    socketLost() {
      for (const id of saved.keys()) saved.set(id, null);
    },

    takeSaved(): string[] {
      const ids = [...saved.keys()];
      saved.clear();
      return ids;
    },

    /**
     * Does not send these envelopes again, for example because the user has deleted their message. If they were already sent, they may
     * still arrive.
     */
    withdraw(envelopeIds: readonly string[]) {
      const written = unconfirmed.map(({ pending }) => envelopeIdOf(pending.request));
      withdrawn = [...withdrawn, ...envelopeIds].filter((id) => written.includes(id));
    },

    takeUnconfirmed(): PendingRequest[] {
      const [pending, gone] = [unconfirmed.map((entry) => entry.pending), withdrawn];
      unconfirmed = [];
      withdrawn = [];
      return pending.filter(({ request, onResult }) => {
        const isWanted = !gone.includes(envelopeIdOf(request));
        if (!isWanted) onResult?.(false);
        return isWanted;
      });
    },
  };
}
