/** Looks for another way between the two devices when theirs breaks, without many attempts at once. */

const SPACING_MS = 3_500;
const LOCK_MS = 6_000;

type Deps = {
  now(): number;
  /** Makes and sends the offer. False: it could not leave. */
  restart(): Promise<boolean>;
};

export type CallRenegotiation = ReturnType<typeof createCallRenegotiation>;

export function createCallRenegotiation({ now, restart }: Deps) {
  let lastTriggerAt = Number.NEGATIVE_INFINITY;
  let isRenegotiating = false;

  return {
    /** False when one is running, or began a moment ago. */
    async triggerIceRestart(): Promise<boolean> {
      const since = now() - lastTriggerAt;
      if (since < SPACING_MS || (isRenegotiating && since < LOCK_MS)) return false;
      isRenegotiating = true;
      lastTriggerAt = now();
      const isSent = await restart().catch(() => false);
      if (!isSent) isRenegotiating = false;
      return isSent;
    },
    /** An answer came, or this side answers the other. */
    settled(): void {
      isRenegotiating = false;
    },
  };
}
