/**
 * What time it is. The machine's clock may be wrong, and may be set at any moment, by minutes or by weeks. `now()` never falls behind the
 * last time that held. A jump of 15 minutes or more is doubted until it has held for hours: until then nothing is deleted by it, and apps
 * hear that the time is doubted.
 */

import type { GatewayTime } from '../src/foundation/clock';

/** What goes so much too early or too late does no harm. */
export const HARMLESS_MS = 15 * 60_000;
const HELD_MS = 6 * 3_600_000;
/** A machine without a battery starts with the time at which it was switched off. By then it has asked the network. */
const SETTLED_MS = 10 * 60_000;

export type Clock = ReturnType<typeof createClock>;

/** Whether the gateway doubted its clock when it took a letter at this time: see `mailTime`. */
export const wasDoubted = (mailTime: number): boolean => mailTime % 2 === 1;

/** `machineNow` is the time of this machine, which a shared database may correct. `machineUpMs`: how long the machine has been running. */
export function createClock(machineNow: () => number, machineUpMs = SETTLED_MS) {
  let correctionMs = 0;
  let passedMs = 0;
  /** Runs on, whatever becomes of the time. */
  const elapsed = () => performance.now() + passedMs;
  const settledAt = elapsed() + SETTLED_MS - machineUpMs;

  /** The last time that was not doubted. */
  let trusted = { time: machineNow(), at: elapsed() };
  /** The machine's clock has been later by at least so much since then. One that sleeps at night is later each day. */
  let doubt: { byMs: number; since: number } | undefined;

  /** What the machine's clock shows, and what has to follow the last trusted time. They are the same unless the clock was set. */
  function look(): { machine: number; counted: number } {
    const [machine, at] = [machineNow() + correctionMs + passedMs, elapsed()];
    const laterMs = () => machine - (trusted.time + at - trusted.at);
    const moreMs = laterMs() - (doubt?.byMs ?? 0);
    if (doubt && Math.abs(moreMs) >= HARMLESS_MS && (doubt.byMs < 0 || moreMs < 0)) doubt = undefined;
    if (doubt && at - doubt.since >= HELD_MS) {
      trusted = { time: machine - moreMs, at };
      doubt = undefined;
    }
    if (Math.abs(laterMs()) >= HARMLESS_MS) {
      doubt ??= { byMs: laterMs(), since: at };
      return { machine, counted: trusted.time + at - trusted.at };
    }
    doubt = undefined;
    // After a small correction back the time goes on at half speed: mail that was taken later never bears an earlier time.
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
    /** Milliseconds from anywhere, for spans: it never jumps. */
    elapsed,
    /** What is older than this may be deleted. */
    earliest(): number {
      const { machine, counted } = look();
      return Math.floor(Math.min(machine, counted));
    },
    /**
     * For letters, and for what recognises them when they come again: the present time, made even, or odd while it is doubted. So that is known
     * wherever the time of a letter is kept.
     */
    mailTime: (): number => Math.floor(now() / 2) * 2 + Number(isDoubted()),
    /** For apps, which delete by it, too. */
    tell(): GatewayTime {
      const { machine, counted } = look();
      const ts = Math.floor(Math.max(machine, counted));
      return isDoubted() ? { ts, isDoubted: true, earliest: Math.floor(Math.min(machine, counted)) } : { ts };
    },
    /** By how much the machine's clock is later than what can be trusted. Less than nothing: earlier. */
    doubt(): number {
      const { machine, counted } = look();
      return doubt ? Math.round(machine - counted) : 0;
    },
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
      const time = Math.round(look().counted);
      return doubt ? `${time} ${Math.round(doubt.byMs)} ${Math.floor(elapsed() - doubt.since)}` : String(time);
    },
    resume(saved: string) {
      const [time = now(), byMs, heldMs = 0] = saved.split(' ').map(Number);
      trusted = { time, at: elapsed() };
      doubt = byMs === undefined ? undefined : { byMs, since: elapsed() - heldMs };
    },
    /** Time passes, as a test wants it. */
    pass(ms: number) {
      passedMs += ms;
    },
  };
}
