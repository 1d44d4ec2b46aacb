import type { GatewayPorts } from '../gatewayPorts';

/** A clock that moves only when told to, and runs the timers that fall due on the way. */
export function createManualClock(startMs = 1_700_000_000_000) {
  let nowMs = startMs;
  const timers = new Set<{ at: number; run: () => void }>();

  const clock: Pick<GatewayPorts, 'now' | 'setTimer'> = {
    now: () => nowMs,
    setTimer(run, delayMs) {
      const timer = { at: nowMs + delayMs, run };
      timers.add(timer);
      return () => void timers.delete(timer);
    },
  };
  return {
    ...clock,
    /** The user or the system sets it to another time. Timers run on. */
    set(toMs: number) {
      for (const timer of timers) timer.at += toMs - nowMs;
      nowMs = toMs;
    },
    /** What a timer sets in motion without waiting for anything has happened before the next one runs. */
    async advance(ms: number) {
      const end = nowMs + ms;
      for (;;) {
        await settled();
        const [next] = [...timers].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at);
        if (!next) break;
        timers.delete(next);
        nowMs = next.at;
        next.run();
      }
      nowMs = end;
    },
  };
}

const settled = () => new Promise<void>((resolve) => setImmediate(resolve));
