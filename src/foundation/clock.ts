/**
 * The time that all devices share: the gateway's. Messages are numbered and put in order by it, and disappear by it. Where a
 * device's own clock is wrong, a question would stand below its answer, and a disappearing message be gone on arrival.
 *
 * Within a page it runs on from the gateway's last word by a clock that nobody can set. That one may stand still while the device
 * sleeps. So when the device's own clock leaps forward, it is believed, but the time is not known before the next word.
 */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import { readWhole } from './readers';

/** Less may be a correction by the system. */
const LEAP_MS = 1_000;
const PATIENCE_MS = 3_000;
/** A better correction than this is not worth a write. */
const PRECISION_MS = 200;

export type SharedClock = ReturnType<typeof createSharedClock>;

export function createSharedClock() {
  /** The shared time at the gateway's last word, what the page's own count showed then, and how far the device's was ahead of it. */
  let word: { time: number; at: number; ahead: number } | null = null;
  let patience: Promise<void> | null = null;
  const listeners = new Set<() => void>();

  /** What to add to the device's clock. Stored, for the time between a start and the first word. */
  const readCorrection = () => readWhole(readLocalJson('halvex_clock_correction_v1')) ?? 0;
  const ahead = () => Date.now() - performance.now();

  /** How long the device slept since the last word, or how far its clock was put forward. Nobody can tell the one from the other. */
  function leap(): number {
    const ms = word ? ahead() - word.ahead : 0;
    return ms > LEAP_MS ? ms : 0;
  }

  const exactly = () => (word ? word.time + performance.now() - word.at + leap() : Date.now() + readCorrection());
  const isKnown = () => word !== null && !leap();

  function onKnown(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  return {
    now: (): number => Math.floor(exactly()),

    /** Whether the gateway has said it in this page, since the device last slept. Nothing is deleted for good before that. */
    isKnown,

    /** Runs each time that it becomes known. Returns the undo. */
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
    ask(): (gatewayTime: number) => void {
      const [askedAt, aheadThen] = [performance.now(), ahead()];
      return (gatewayTime) => {
        // Perhaps the answer came before the device slept, and is heard only now.
        if (ahead() - aheadThen > LEAP_MS) return;
        const at = performance.now();
        const latest = gatewayTime + at - askedAt;
        const guess = exactly();
        // Only a clock that is wrong in any case is corrected.
        const time = guess >= gatewayTime && guess <= latest ? guess : (gatewayTime + latest) / 2;
        const wasKnown = isKnown();
        word = { time, at, ahead: ahead() };
        const correction = Math.round(time - Date.now());
        if (Math.abs(correction - readCorrection()) > PRECISION_MS)
          writeLocalJson('halvex_clock_correction_v1', correction);
        if (wasKnown) return;
        patience = null;
        for (const tell of [...listeners]) tell();
      };
    },
  };
}

/** The page's one clock. */
export const sharedClock: SharedClock = createSharedClock();
export const sharedNow = sharedClock.now;
