/**
 * The time that all devices share: the gateway's. Messages are numbered and put in order by it, and disappear by it. Where a
 * device's own clock is wrong, a question would stand below its answer, and a disappearing message be gone on arrival.
 *
 * Within a page it runs on from the gateway's last word by a clock that nobody can set. That one may stand still while the device
 * sleeps. So when the device's own clock leaps forward, it is believed, but the time is not known before the next word.
 */

import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { Moment } from './expiry';
import { readWhole } from './readers';
import type { Time } from './records';

/** Less may be a correction by the system. */
const LEAP_MS = 1_000;
const PATIENCE_MS = 3_000;
/** Clocks that differ by more do not agree, and one that moves by more has jumped. */
const JUMP_MS = 15 * 60_000;
const DAY_MS = 86_400_000;
/** No gateway keeps mail for longer. */
const MAIL_KEPT_MS = 31 * DAY_MS;
/** A device may run on the gateway's own machine and share its wrong clock, so it vouches for no more time than this. */
const VOUCHED_MS = DAY_MS;
/** A better correction than this is not worth a write. */
const PRECISION_MS = 200;

/**
 * What a gateway says of the time. While its clock has just jumped, the right time lies between `earliest` and `latest`. Without `latest`
 * the clock was not set back. Some gateways send `ts` alone.
 */
export type GatewayTime = { ts: Time; earliest?: Time; latest?: Time };

export type SharedClock = ReturnType<typeof createSharedClock>;

export function createSharedClock() {
  /**
   * The shared time at the gateway's last word, what the page's own count showed then, and how far the device's was ahead
   * of it. `jumpMs`: by so much it has only just been put forward, or less than nothing where it was wrongly set back.
   * `backMs`: by so much it may have been set back. `isSure`: things may be deleted by it.
   */
  let word: { time: number; at: number; ahead: number; jumpMs: number; backMs: number; isSure: boolean } | null = null;
  let patience: Promise<void> | null = null;
  const listeners = new Set<() => void>();

  /** What to add to the device's clock. Stored, for the time between a start and the first word. */
  const readCorrection = () => readWhole(readLocalJson('halvex_clock_correction_v1')) ?? 0;
  const ahead = () => Date.now() - performance.now();
  const agrees = (time: number, other = Date.now()) => Math.abs(time - other) < JUMP_MS;

  /** How long the device slept since the last word, or how far its clock was put forward. Nobody can tell the one from the other. */
  function leap(): number {
    const ms = word ? ahead() - word.ahead : 0;
    return ms > LEAP_MS ? ms : 0;
  }

  const exactly = () => (word ? word.time + performance.now() - word.at + leap() : Date.now() + readCorrection());
  const isKnown = () => word !== null && !leap();

  const now = () => Math.floor(exactly());
  const steady = () => Math.floor(exactly() - (word?.jumpMs ?? 0));
  const latest = () => now() + (word?.backMs ?? 0);
  const isSure = () => isKnown() && word!.isSure;

  /**
   * What time it surely is. A clock that was put forward is not believed before it has held, and one that was set back only by the word of
   * this device, be it as wrong as ever: a gateway's clock may be wrong at any moment, and what is deleted by it is gone. But one that was
   * off for a night cannot tell that from a jump, and this device can.
   */
  function timeThatHolds({ ts, earliest, latest = ts }: GatewayTime): number {
    const counted = steady();
    if (isKnown() && agrees(ts, counted)) return ts;
    // Not every gateway tells of a jump, nor does one whose clock stood still while it was off. But this page has seen it.
    if (isKnown() && agrees(counted) && (earliest === undefined || counted > ts)) return counted;
    if (earliest === undefined) return ts;
    const before = Math.max(latest, counted);
    if (latest > ts && (agrees(before) || (!agrees(ts) && agrees(before, counted)))) return before;
    const vouched = agrees(ts) ? ts : Math.min(ts, counted);
    return vouched > earliest && vouched - earliest <= VOUCHED_MS ? vouched : earliest;
  }

  function judge(told: GatewayTime) {
    const { ts, earliest, latest = ts } = told;
    const time = timeThatHolds(told);
    return { jumpMs: ts - time, backMs: Math.max(latest, time) - ts, isSure: earliest !== undefined || agrees(ts) };
  }

  function onKnown(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  return {
    now,

    /** What bears a later date comes from a clock that was ahead. */
    latest,

    /** By which texts disappear. */
    moment: (): Moment => ({ now: now(), steady: steady() }),

    /** Whether the gateway has said it in this page, since the device last slept. */
    isKnown,

    /** Whether anything may be deleted for good because its time is over. */
    isSure,

    /** For whatever is kept for a while only. */
    isOver: (end: number): boolean => isSure() && Math.min(now(), steady()) >= end,

    /**
     * When a text goes that came just now. Its writer may have counted from a clock that was ahead, and it would stand for weeks, or from
     * one that was set back, and it would be over as soon as that is right again. Nor has it stood since a time to which the clock was
     * only set back.
     */
    endOf(expireAt: number, takenAt: number, writtenAt = takenAt): number {
      const lastsMs = Math.max(0, expireAt - writtenAt);
      const behindMs = steady() - now();
      /** By how much a time is wrong that was noted since. */
      const lackOf = (time: number) => (behindMs >= JUMP_MS && time < now() + JUMP_MS ? behindMs : 0);
      if (writtenAt - latest() >= JUMP_MS) return takenAt + lackOf(takenAt) + lastsMs;
      // A writer whose device knew of the jump has counted from the right time, which is much later than `writtenAt`.
      return lastsMs < lackOf(writtenAt) ? expireAt + behindMs : expireAt;
    },

    /**
     * Where a text stands that the gateway took at this time. While this device vouches that its clock has jumped, that counts from before:
     * the text would stand weeks below, or above, all that is written once the clock is right. One that seems to have come just now may do
     * so; what looks older was taken before, unless no gateway keeps mail for so long.
     */
    placeOf(takenAt: number): number {
      const jumpMs = word?.jumpMs ?? 0;
      const agoMs = now() - takenAt;
      const isWrong =
        jumpMs > 0
          ? takenAt - steady() >= JUMP_MS && Math.abs(steady() - Date.now()) < JUMP_MS
          : agoMs > -JUMP_MS && (agoMs < JUMP_MS || -jumpMs >= MAIL_KEPT_MS);
      return isWrong ? takenAt - jumpMs : takenAt;
    },

    /** As it is told to other tabs. */
    tell: (): GatewayTime => {
      const ts = now();
      return isSure() ? { ts, earliest: Math.min(ts, steady()), latest: latest() } : { ts };
    },

    /** Runs each time that it becomes known, or has jumped. Returns the undo. */
    onKnown,

    /** Resolves once it is known, and soon in any case: nobody may be there to ask. */
    whenKnown(): Promise<void> {
      if (isKnown()) return Promise.resolve();
      patience ??= new Promise((resolve) => {
        const timer = setTimeout(resolve, PATIENCE_MS);
        const stop = onKnown(() => {
          clearTimeout(timer);
          stop();
          resolve();
        });
      });
      return patience;
    },

    /**
     * Whoever asks the gateway for its time calls this first. The answer goes into what this returns: it was true at
     * some moment since. It counts for nothing when the device may have slept meanwhile: ask again for as long as the
     * time is not known.
     */
    ask(): (told: GatewayTime) => void {
      const [askedAt, aheadThen] = [performance.now(), ahead()];
      return (told) => {
        const gatewayTime = told.ts;
        // Perhaps the answer came before the device slept, and is heard only now.
        if (ahead() - aheadThen > LEAP_MS) return;
        const at = performance.now();
        const latest = gatewayTime + at - askedAt;
        const guess = exactly();
        // Only a clock that is wrong in any case is corrected.
        const time = guess >= gatewayTime && guess <= latest ? guess : (gatewayTime + latest) / 2;
        const wasKnown = isKnown();
        word = { time, at, ahead: ahead(), ...judge(told) };
        // Where both clocks show the same, the gateway was off for days.
        const correction = Math.round((agrees(time) ? time : time - word.jumpMs) - Date.now());
        if (Math.abs(correction - readCorrection()) > PRECISION_MS)
          writeLocalJson('halvex_clock_correction_v1', correction);
        if (wasKnown && Math.abs(time - guess) < JUMP_MS) return;
        patience = null;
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
