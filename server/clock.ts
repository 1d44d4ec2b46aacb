/**
 * What time it is. A clock can be wrong and be set right at any moment, by hours or weeks: people see the new time at once, but nothing goes
 * by it until it has held for hours.
 */

/** What goes so much too early or too late does no harm. */
const HARMLESS_MS = 15 * 60_000;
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
  /** Another time has come, this much later, and has not held for long. */
  let doubt: { byMs: number; since: number } | undefined;
  let lookedAt = -Infinity;

  /** By how much the time is later than what can be trusted. Asked for every letter, so only jumps and each new second are looked at. */
  function doubtful(time: number): number {
    if (Math.abs(time - lookedAt) < LOOK_MS) return doubt?.byMs ?? 0;
    lookedAt = time;
    const at = elapsed();
    const byMs = Math.round(time - (trusted.time + at - trusted.at));
    if (Math.abs(byMs) < HARMLESS_MS) doubt = undefined;
    else if (!doubt || Math.abs(doubt.byMs - byMs) >= HARMLESS_MS) doubt = { byMs, since: at };
    else if (at - doubt.since >= HELD_MS) doubt = undefined;
    if (!doubt) trusted = { time, at };
    return doubt?.byMs ?? 0;
  }

  return {
    now,
    /** Milliseconds from anywhere, for spans: it never jumps. */
    elapsed,
    /** The time that can be trusted. */
    steady: () => now() - doubtful(now()),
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
      lookedAt = -Infinity;
    },
    /** Time passes, as a test wants it. */
    pass(ms: number) {
      passedMs += ms;
    },
  };
}
