/**
 * The time that all devices share: that of the gateway. Messages are ordered and deleted by it, because a device's own clock may be wrong.
 *
 * Between two answers of the gateway, the time runs on by `performance.now()`, which nobody can set. That clock may stand still while the
 * device sleeps. So if the device's own clock jumps forward, the jump is added, but the time is not confirmed until the gateway's next
 * answer.
 *
 * A gateway says that its time is doubtful if its clock has jumped or its machine has just started. If a device had a confirmed time
 * before, it keeps that time, unless its own clock agrees with the gateway's.
 */

import { readLocalJson, writeLocalJson } from '../device/localStore';
import { readWhole } from './readers';
import type { Time } from './records';

/** Jumps of the device's clock that are smaller than this are ignored, because they may be corrections by the system. */
const IGNORE_DEVICE_CLOCK_JUMPS_BELOW_MS = 1_000;
const MAX_WAIT_FOR_TIME_FROM_GATEWAY_MS = 3_000;
const TIME_IS_CERTAIN_IF_POSSIBLE_ERROR_BELOW_MS = 15 * 60_000;
/** The stored correction of the device's clock is only written again if it has changed by at least this much. */
const MIN_CLOCK_CORRECTION_CHANGE_TO_STORE_MS = 200;

/**
 * A time that the gateway has sent. `isDoubted` says that `ts` may be wrong. The real time is certainly not before `earliest`, so things
 * that have expired by then can be deleted.
 */
export type GatewayTime = { ts: Time; isDoubted?: true; earliest?: Time };

export type SharedClock = ReturnType<typeof createSharedClock>;

export function createSharedClock() {
  /**
   * The gateway's last answer: its time (`time`), `performance.now()` at that moment (`at`), and the difference between the device's clock
   * and `performance.now()` (`ahead`), by which later jumps of the device's clock are noticed. `time` may be too late by up to `doubtMs`.
   */
  let lastAnswer: { time: number; at: number; ahead: number; doubtMs: number } | null = null;
  let whenAnswered: Promise<void> | null = null;
  const listeners = new Set<() => void>();

  /**
   * Milliseconds to add to the device's clock. Stored, because it is needed between the start of the app and the gateway's first answer.
   */
  const readCorrection = () => readWhole(readLocalJson('halvex_clock_correction_v1'));
  const ahead = () => Date.now() - performance.now();

  /**
   * By how much the device's clock has jumped forward since the gateway's last answer. Either the device has slept, or its clock was
   * changed.
   */
  function jumpMs(): number {
    const ms = lastAnswer ? ahead() - lastAnswer.ahead : 0;
    return ms > IGNORE_DEVICE_CLOCK_JUMPS_BELOW_MS ? ms : 0;
  }

  const exactNow = () =>
    lastAnswer ? lastAnswer.time + performance.now() - lastAnswer.at + jumpMs() : Date.now() + (readCorrection() ?? 0);
  const isKnown = () => lastAnswer !== null && !jumpMs();
  const isSure = () => isKnown() && lastAnswer!.doubtMs < TIME_IS_CERTAIN_IF_POSSIBLE_ERROR_BELOW_MS;
  const now = () => Math.floor(exactNow());

  function onKnown(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  return {
    now,

    /** Whether this page knows the gateway's time. After the device has slept, the page has to ask for it again. */
    isKnown,

    /** Whether the time is certain enough to delete things for good. */
    isSure,

    /** Whether the time `end` has certainly passed. Use it for everything that ends or is deleted at a certain time. */
    isOver: (end: number): boolean => isKnown() && now() - lastAnswer!.doubtMs >= end,

    /** The gateway's time, in the form in which tabs send it to each other. */
    tell(): GatewayTime {
      const ts = now();
      return isSure() ? { ts } : { ts, isDoubted: true, earliest: lastAnswer ? ts - lastAnswer.doubtMs : undefined };
    },

    /** Calls `listener` when the gateway's time becomes known or has jumped. Returns a function that unsubscribes. */
    onKnown,

    /** Resolves when the gateway's time is known, or after a few seconds if the gateway does not answer. */
    whenKnown(): Promise<void> {
      if (isKnown()) return Promise.resolve();
      whenAnswered ??= new Promise((resolve) => {
        const timer = setTimeout(resolve, MAX_WAIT_FOR_TIME_FROM_GATEWAY_MS);
        const stop = onKnown(() => {
          clearTimeout(timer);
          stop();
          resolve();
        });
      });
      return whenAnswered;
    },

    /**
     * Call this before asking the gateway for its time, and pass the answer to the function that it returns. If the device may have slept
     * meanwhile, the answer is ignored: ask again until the time is known.
     */
    ask(): (told: GatewayTime) => void {
      const [askedAt, aheadThen] = [performance.now(), ahead()];
      return ({ ts, isDoubted, earliest = Number.NEGATIVE_INFINITY }) => {
        // If the device may have slept since the request, ignore the gateway's answer, because the time in it may be old.
        if (ahead() - aheadThen > IGNORE_DEVICE_CLOCK_JUMPS_BELOW_MS) return;
        const at = performance.now();
        const latest = ts + at - askedAt;
        const guess = exactNow();
        const agrees = (time: number) =>
          time > ts - TIME_IS_CERTAIN_IF_POSSIBLE_ERROR_BELOW_MS &&
          time < latest + TIME_IS_CERTAIN_IF_POSSIBLE_ERROR_BELOW_MS;
        // If the gateway says that its own clock may be wrong, the time that it sent is only confirmed if it agrees with one of these: the
        // time that this device has used so far, that time without the jump of the device's clock, or the device's clock.
        const isConfirmed = !isDoubted || [guess, guess - jumpMs(), Date.now()].some(agrees);
        const hasHeardSure = isSure() || readCorrection() !== undefined;
        const isIgnored = !isConfirmed && hasHeardSure;
        // The gateway read its clock at some moment between our request and its answer, so the real time is between `ts` and `latest`. If
        // the time that this device has used so far is also between them, keep that time.
        const time = isIgnored || (guess >= ts && guess <= latest) ? guess : (ts + latest) / 2;
        const wasKnown = isKnown();
        const staysSure = isSure() && (isIgnored || agrees(guess));
        lastAnswer = { time, at, ahead: ahead(), doubtMs: isDoubted && !staysSure ? Math.max(0, time - earliest) : 0 };
        const correction = Math.round(time - Date.now());
        const isNews =
          Math.abs(correction - (readCorrection() ?? Number.POSITIVE_INFINITY)) >
          MIN_CLOCK_CORRECTION_CHANGE_TO_STORE_MS;
        if (isNews && (isConfirmed || hasHeardSure)) writeLocalJson('halvex_clock_correction_v1', correction);
        if (wasKnown && Math.abs(time - guess) < TIME_IS_CERTAIN_IF_POSSIBLE_ERROR_BELOW_MS) return;
        whenAnswered = null;
        for (const tell of [...listeners]) tell();
      };
    },
  };
}

export const sharedClock: SharedClock = createSharedClock();
export const sharedNow = sharedClock.now;
/** The date for a record that replaces one with the date `former`. It is always later than `former`, even if that date is in the future. */
export const laterThan = (former = 0): Time => Math.max(sharedNow(), former + 1);
