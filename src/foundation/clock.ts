/**
 * The time that all devices share: the gateway's. Messages are numbered and put in order by it, and disappear by it. Where a
 * device's own clock is wrong, a question would stand below its answer, and a disappearing message be gone on arrival.
 *
 * Within a page it runs on from the gateway's last word by a clock that nobody can set. That one may stand still while the device
 * sleeps. So when the device's own clock leaps forward, it is believed, but the time is not known before the next word.
 *
 * A gateway whose clock has jumped, or whose machine has only just started, says that it doubts the time. A device that has heard a sure time
 * before goes on by that, unless its own clock agrees with the gateway's.
 */

import { readLocalJson, writeLocalJson } from '../device/localStore';
import { readWhole } from './readers';
import type { Time } from './records';

/** Less may be a correction by the system. */
const LEAP_MS = 1_000;
const ANSWER_TIMEOUT_MS = 3_000;
/** Clocks that differ by more do not agree, and one that moves by more has jumped. */
const JUMP_MS = 15 * 60_000;
/** A better correction than this is not worth a write. */
const PRECISION_MS = 200;

/** `earliest`: the right time is surely no earlier, though `ts` is doubted. So things may be deleted by it. */
export type GatewayTime = { ts: Time; isDoubted?: true; earliest?: Time };

export type SharedClock = ReturnType<typeof createSharedClock>;

export function createSharedClock() {
  /**
   * The shared time at the gateway's last word, what the page's own count showed then, and how far the device's was ahead of it. `doubtMs`: it may
   * be too late by so much.
   */
  let word: { time: number; at: number; ahead: number; doubtMs: number } | null = null;
  let answer: Promise<void> | null = null;
  const listeners = new Set<() => void>();

  /** What to add to the device's clock. Stored, for the time between a start and the first word. */
  const readCorrection = () => readWhole(readLocalJson('halvex_clock_correction_v1'));
  const ahead = () => Date.now() - performance.now();

  /** How long the device slept since the last word, or how far its clock was put forward. Nobody can tell the one from the other. */
  function leap(): number {
    const ms = word ? ahead() - word.ahead : 0;
    return ms > LEAP_MS ? ms : 0;
  }

  const exactly = () =>
    word ? word.time + performance.now() - word.at + leap() : Date.now() + (readCorrection() ?? 0);
  const isKnown = () => word !== null && !leap();
  const isSure = () => isKnown() && word!.doubtMs < JUMP_MS;
  const now = () => Math.floor(exactly());

  function onKnown(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  return {
    now,

    /** Whether the gateway has said it in this page, since the device last slept. */
    isKnown,

    /** Whether anything may be deleted for good because its time is over. */
    isSure,

    /** For whatever is deleted, or ends, at a certain time. */
    isOver: (end: number): boolean => isKnown() && now() - word!.doubtMs >= end,

    /** As it is told to other tabs. */
    tell(): GatewayTime {
      const ts = now();
      return isSure() ? { ts } : { ts, isDoubted: true, earliest: word ? ts - word.doubtMs : undefined };
    },

    /** Runs each time that it becomes known, or has jumped. Returns the undo. */
    onKnown,

    /** Resolves once it is known, and soon in any case: nobody may be there to ask. */
    whenKnown(): Promise<void> {
      if (isKnown()) return Promise.resolve();
      answer ??= new Promise((resolve) => {
        const timer = setTimeout(resolve, ANSWER_TIMEOUT_MS);
        const stop = onKnown(() => {
          clearTimeout(timer);
          stop();
          resolve();
        });
      });
      return answer;
    },

    /**
     * Whoever asks the gateway for its time calls this first. The answer goes into what this returns: it was true at
     * some moment since. It counts for nothing when the device may have slept meanwhile: ask again for as long as the
     * time is not known.
     */
    ask(): (told: GatewayTime) => void {
      const [askedAt, aheadThen] = [performance.now(), ahead()];
      return ({ ts, isDoubted, earliest = Number.NEGATIVE_INFINITY }) => {
        // Perhaps the answer came before the device slept, and is heard only now.
        if (ahead() - aheadThen > LEAP_MS) return;
        const at = performance.now();
        const latest = ts + at - askedAt;
        const guess = exactly();
        const agrees = (time: number) => time > ts - JUMP_MS && time < latest + JUMP_MS;
        // The second where the device's clock was put forward since the last word, the third where it was set right.
        const isConfirmed = !isDoubted || [guess, guess - leap(), Date.now()].some(agrees);
        const hasHeardSure = isSure() || readCorrection() !== undefined;
        const isIgnored = !isConfirmed && hasHeardSure;
        // Only a clock that is wrong in any case is corrected.
        const time = isIgnored || (guess >= ts && guess <= latest) ? guess : (ts + latest) / 2;
        const wasKnown = isKnown();
        const staysSure = isSure() && (isIgnored || agrees(guess));
        word = { time, at, ahead: ahead(), doubtMs: isDoubted && !staysSure ? Math.max(0, time - earliest) : 0 };
        const correction = Math.round(time - Date.now());
        const isNews = Math.abs(correction - (readCorrection() ?? Number.POSITIVE_INFINITY)) > PRECISION_MS;
        if (isNews && (isConfirmed || hasHeardSure)) writeLocalJson('halvex_clock_correction_v1', correction);
        if (wasKnown && Math.abs(time - guess) < JUMP_MS) return;
        answer = null;
        for (const tell of [...listeners]) tell();
      };
    },
  };
}

/** The page's one clock. */
export const sharedClock: SharedClock = createSharedClock();
export const sharedNow = sharedClock.now;
/** For what takes the place of something older, even where the clock was ahead before. */
export const laterThan = (former = 0): Time => Math.max(sharedNow(), former + 1);
