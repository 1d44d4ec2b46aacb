/**
 * What time it is. A clock can be wrong and be set right at any moment, by hours or weeks: people see the new time at once, but nothing goes
 * by it until it has held for hours.
 */

/** What goes so much too early or too late does no harm. */
const HARMLESS_MS = 15 * 60_000;
const HELD_MS = 6 * 3_600_000;

export type Clock = ReturnType<typeof createClock>;

/** `machineNow` is the time of this machine, which a shared database may correct. */
export function createClock(machineNow: () => number) {
  let correctionMs = 0;
  let passedMs = 0;
  const now = () => machineNow() + correctionMs + passedMs;
  /** Runs on, whatever becomes of the time. */
  const elapsed = () => performance.now() + passedMs;

  let trusted = { time: now(), at: elapsed() };
  /** Another time has come, this much later. */
  let doubt: { byMs: number; since: number } | undefined;

  /** The last time that could be trusted, and how long ago that was. */
  function steady(): number {
    const at = elapsed();
    const time = now();
    const expected = Math.floor(trusted.time + at - trusted.at);
    const byMs = time - expected;
    if (Math.abs(byMs) >= HARMLESS_MS) {
      if (!doubt || Math.abs(doubt.byMs - byMs) >= HARMLESS_MS) doubt = { byMs, since: at };
      if (at - doubt.since < HELD_MS) return expected;
    }
    doubt = undefined;
    trusted = { time, at };
    return time;
  }

  return {
    now,
    /** Milliseconds from anywhere, for spans: it never jumps. */
    elapsed,
    steady,
    /** What is older than this may go. */
    earliest: () => Math.min(now(), steady()),
    /** What shall stay for a while stays so long from here on. */
    latest: () => Math.max(now(), steady()),
    /** For what is new and has to count as the newest, though what is there may bear the date of a clock that was ahead. */
    laterThan: (newest = 0) => Math.max(now(), newest + 1),
    machineNow,
    /** The time of a shared database, which counts for all its gateways. */
    correct(byMs: number) {
      correctionMs = byMs;
    },
    /** Goes on from a time that was trusted before the start. */
    resume(time: number) {
      trusted = { time, at: elapsed() };
    },
    /** Time passes, as a test wants it. */
    pass(ms: number) {
      passedMs += ms;
    },
  };
}
