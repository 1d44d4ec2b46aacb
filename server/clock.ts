/**
 * What time it is. A clock can be wrong and be set right at any moment, by hours or weeks: people see the new time at once, but nothing goes
 * by it until it has held for hours.
 */

import type { GatewayTime } from '../src/foundation/clock';

/** What goes so much too early or too late does no harm. */
export const HARMLESS_MS = 15 * 60_000;
const HELD_MS = 6 * 3_600_000;
const LOOK_MS = 1_000;

export type Clock = ReturnType<typeof createClock>;

/** `machineNow` is the time of this machine, which a shared database may correct. */
export function createClock(machineNow: () => number) {
  let correctionMs = 0;
  let passedMs = 0;
  const now = () => machineNow() + correctionMs + passedMs;
  /** Runs on, whatever becomes of the time. */
  const elapsed = () => performance.now() + passedMs;

  let trusted = { time: now(), at: elapsed() };
  /** The clock is so much later than what can be trusted. */
  let laterMs = 0;
  /** It has been at least so much later since then. A machine that sleeps at night is later each day. */
  let doubt: { byMs: number; since: number } | undefined;
  let lookedAt = -Infinity;

  /** Asked for every letter, so only jumps and each new second are looked at. */
  function doubtful(time: number): number {
    if (Math.abs(time - lookedAt) < LOOK_MS) return laterMs;
    lookedAt = time;
    const at = elapsed();
    laterMs = Math.round(time - (trusted.time + at - trusted.at));
    const moreMs = laterMs - (doubt?.byMs ?? 0);
    if (doubt && Math.abs(moreMs) >= HARMLESS_MS && (doubt.byMs < 0 || moreMs < 0)) doubt = undefined;
    if (doubt && at - doubt.since >= HELD_MS) {
      trusted = { time: time - moreMs, at };
      laterMs = moreMs;
      doubt = undefined;
    }
    if (Math.abs(laterMs) >= HARMLESS_MS) {
      doubt ??= { byMs: laterMs, since: at };
      return laterMs;
    }
    doubt = undefined;
    trusted = { time, at };
    laterMs = 0;
    return 0;
  }
  return {
    now,
    /** Milliseconds from anywhere, for spans: it never jumps. */
    elapsed,
    /** What is older than this may go. */
    earliest() {
      const time = now();
      return time - Math.max(0, doubtful(time));
    },
    /** What shall stay for a while stays so long from here on. */
    latest() {
      const time = now();
      return time - Math.min(0, doubtful(time));
    },
    /** For apps, which delete by it, too. */
    tell(): GatewayTime {
      const ts = now();
      const doubtMs = doubtful(ts);
      return doubtMs < 0 ? { ts, earliest: ts, latest: ts - doubtMs } : { ts, earliest: ts - doubtMs };
    },
    /** By how much it is later than what can be trusted. Less than nothing: earlier. */
    doubt: () => doubtful(now()),
    /**
     * A time for what is new and has to count as the newest, though what is there may bear the date of a clock that was
     * ahead.
     */
    laterThan: (newest = 0) => Math.max(now(), newest + 1),
    machineNow,
    /** The time of a shared database, which counts for all its gateways. */
    correct(byMs: number) {
      correctionMs = byMs;
    },
    /** What has to be known after a restart, as text: the time that can be trusted, and what is doubted for how long. */
    save() {
      const time = now();
      const steady = time - doubtful(time);
      return doubt ? `${steady} ${doubt.byMs} ${Math.floor(elapsed() - doubt.since)}` : String(steady);
    },
    resume(saved: string) {
      const [time = now(), byMs, heldMs = 0] = saved.split(' ').map(Number);
      trusted = { time, at: elapsed() };
      doubt = byMs === undefined ? undefined : { byMs, since: elapsed() - heldMs };
      lookedAt = -Infinity;
    },
    /** Time passes, as a test wants it. */
    pass(ms: number) {
      passedMs += ms;
    },
  };
}
