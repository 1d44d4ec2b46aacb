/**
 * The gateway's time. The machine's clock may be wrong, and may jump at any moment, by minutes or by weeks. `now()` never goes behind the
 * last confirmed time. A jump of 15 minutes or more is doubted until it has held for hours: until then nothing is deleted because of it,
 * and apps are told that the time is in doubt.
 */

import type { GatewayTime } from '../src/foundation/clock';

/**
 * If the machine's clock jumps by less than this, the new time is trusted immediately, because data can only be deleted 15 minutes too
 * early or too late.
 */
export const MIN_SUSPICIOUS_CLOCK_JUMP_MS = 15 * 60_000;
/** After a larger jump, the new time is doubted for this long. */
const DOUBT_NEW_TIME_AFTER_CLOCK_JUMP_FOR_MS = 6 * 3_600_000;
/**
 * A machine without a battery for its clock starts with the time at which it was switched off. When it has been running for this long, it
 * has surely got the right time from a time server.
 */
const MAX_CLOCK_SYNC_TIME_AFTER_BOOT_MS = 10 * 60_000;

export type Clock = ReturnType<typeof createClock>;

/** Whether the gateway doubted its clock when it accepted an envelope. `mailTime` is the time that it gave to the envelope. */
export const wasDoubted = (mailTime: number): boolean => mailTime % 2 === 1;

/** `machineNow` returns the time of this machine's clock. `machineUpMs` says for how long the machine has been running. */
export function createClock(machineNow: () => number, machineUpMs = MAX_CLOCK_SYNC_TIME_AFTER_BOOT_MS) {
  let correctionMs = 0;
  let passedMs = 0;
  /** Milliseconds since an arbitrary moment. Unlike the machine's clock, this time never jumps. */
  const elapsed = () => performance.now() + passedMs;
  const settledAt = elapsed() + MAX_CLOCK_SYNC_TIME_AFTER_BOOT_MS - machineUpMs;

  /** The last time of which the gateway was sure, and the value of `elapsed()` at that moment. */
  let trusted = { time: machineNow(), at: elapsed() };
  /**
   * Set while the gateway doubts the machine's clock: by how much that clock differed from the trusted time when the doubt began, and when
   * that was. The difference grows when the machine sleeps, because `elapsed` stands still meanwhile.
   */
  let doubt: { byMs: number; since: number } | undefined;

  /**
   * Returns the time of the machine's clock (`machine`), and the last trusted time plus the milliseconds since then (`counted`). The two
   * differ only after the machine's clock has jumped.
   */
  function look(): { machine: number; counted: number } {
    const [machine, at] = [machineNow() + correctionMs + passedMs, elapsed()];
    const laterMs = () => machine - (trusted.time + at - trusted.at);
    const moreMs = laterMs() - (doubt?.byMs ?? 0);
    if (doubt && Math.abs(moreMs) >= MIN_SUSPICIOUS_CLOCK_JUMP_MS && (doubt.byMs < 0 || moreMs < 0)) doubt = undefined;
    if (doubt && at - doubt.since >= DOUBT_NEW_TIME_AFTER_CLOCK_JUMP_FOR_MS) {
      trusted = { time: machine - moreMs, at };
      doubt = undefined;
    }
    if (Math.abs(laterMs()) >= MIN_SUSPICIOUS_CLOCK_JUMP_MS) {
      doubt ??= { byMs: laterMs(), since: at };
      return { machine, counted: trusted.time + at - trusted.at };
    }
    doubt = undefined;
    // If the machine's clock was set back a little, the gateway's time runs at half speed until both agree. It does not jump back, because
    // later envelopes must never get an earlier time.
    trusted = { time: Math.max(machine, trusted.time + (at - trusted.at) / 2), at };
    return { machine, counted: trusted.time };
  }

  function now(): number {
    const { machine, counted } = look();
    return Math.floor(Math.max(machine, counted));
  }
  function isDoubted(): boolean {
    look();
    return doubt !== undefined || elapsed() < settledAt;
  }

  return {
    now,
    /** Milliseconds since an arbitrary moment, for measuring durations. Unlike the machine's clock, this time never jumps. */
    elapsed,
    /**
     * The earliest time that it may be now, if the machine's clock is in doubt. Data may only be deleted if it has expired by this time.
     */
    earliest(): number {
      const { machine, counted } = look();
      return Math.floor(Math.min(machine, counted));
    },
    /**
     * The time that an envelope gets when it is accepted. It is an even number, or an odd one while the gateway doubts its clock. So the
     * doubt is known wherever the time of an envelope is stored.
     */
    mailTime: (): number => Math.floor(now() / 2) * 2 + Number(isDoubted()),
    /**
     * The gateway's time as it is sent to apps. They use it to decide when to delete old data, so they have to know if the gateway doubts
     * its clock.
     */
    tell(): GatewayTime {
      const { machine, counted } = look();
      const ts = Math.floor(Math.max(machine, counted));
      return isDoubted() ? { ts, isDoubted: true, earliest: Math.floor(Math.min(machine, counted)) } : { ts };
    },
    /**
     * If the machine's clock is in doubt, returns by how many milliseconds it is ahead of the trusted time; negative if it is behind.
     * Otherwise 0.
     */
    doubt(): number {
      const { machine, counted } = look();
      return doubt ? Math.round(machine - counted) : 0;
    },
    /**
     * Returns a time that is later than `newest`, even if the clock was set back since. So entries that are ordered by their times stay in
     * order.
     */
    laterThan: (newest = 0) => Math.max(now(), newest + 1),
    machineNow,
    /** Gateways that share a database use its clock. `byMs`: by how much it is ahead of this machine's clock. */
    correct(byMs: number) {
      correctionMs = byMs;
    },
    /**
     * The state of this clock as text, which is stored for the gateway's next start: the trusted time, and, if the machine's clock is in
     * doubt, by how much it differs, and for how long this has been so.
     */
    save() {
      const time = Math.round(look().counted);
      return doubt ? `${time} ${Math.round(doubt.byMs)} ${Math.floor(elapsed() - doubt.since)}` : String(time);
    },
    resume(saved: string) {
      const [time = now(), byMs, heldMs = 0] = saved.split(' ').map(Number);
      trusted = { time, at: elapsed() };
      doubt = byMs === undefined ? undefined : { byMs, since: elapsed() - heldMs };
    },
    /** Moves the clock forward for tests. */
    pass(ms: number) {
      passedMs += ms;
    },
  };
}
