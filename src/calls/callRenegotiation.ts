/** Reconnects two devices when their connection breaks, with a limited rate of attempts. */

const MIN_TIME_BETWEEN_CALL_RECONNECT_ATTEMPTS_MS = 3_500;
const CALL_RECONNECT_ATTEMPT_TIMEOUT_MS = 6_000;

type Deps = {
  now(): number;
  /** Creates and sends a new connection offer. Resolves to false if it could not be sent. */
  restart(): Promise<boolean>;
};

export type CallRenegotiation = ReturnType<typeof createCallRenegotiation>;

export function createCallRenegotiation({ now, restart }: Deps) {
  let lastTriggerAt = Number.NEGATIVE_INFINITY;
  let isRenegotiating = false;

  return {
    /** Starts an attempt to reconnect. Returns false if one is running or began a moment ago. */
    async triggerIceRestart(): Promise<boolean> {
      const since = now() - lastTriggerAt;
      if (
        since < MIN_TIME_BETWEEN_CALL_RECONNECT_ATTEMPTS_MS ||
        (isRenegotiating && since < CALL_RECONNECT_ATTEMPT_TIMEOUT_MS)
      )
        return false;
      isRenegotiating = true;
      lastTriggerAt = now();
      const isSent = await restart().catch(() => false);
      if (!isSent) isRenegotiating = false;
      return isSent;
    },
    /** Called when the two devices have agreed on a new connection. From then on, another attempt to reconnect may begin. */
    settled(): void {
      isRenegotiating = false;
    },
  };
}
