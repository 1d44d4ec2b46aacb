import type { GatewayPorts } from '../gatewayPorts';

/** A clock for tests. Time only passes when the test calls `advance`, which also runs the timers that are due. */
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
    /** Sets the clock to another time, as a user could. Timers still run after the same delay. */
    set(toMs: number) {
      for (const timer of timers) timer.at += toMs - nowMs;
      nowMs = toMs;
    },
    /** Lets time pass. After each timer, waits until the code that it started has run. */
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
