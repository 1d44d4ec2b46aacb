/** Counts wrong PINs. After the fifth, every PIN is refused for 15 minutes, even the right one. */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';

const WRONG_PINS_UNTIL_TEMPORARY_LOCKOUT = 5;
const PIN_LOCKOUT_MS = 900_000;

type Deps = { countKey: LocalKey; lockedUntilKey: LocalKey; now?(): number };

export function createAttemptCounter({ countKey, lockedUntilKey, now = () => Date.now() }: Deps) {
  const numberAt = (key: LocalKey) => Number.parseInt(readLocal(key) ?? '', 10) || 0;

  function clear(): void {
    removeLocal(countKey);
    removeLocal(lockedUntilKey);
  }

  return {
    clear,
    remainingAttempts: (): number => Math.max(0, WRONG_PINS_UNTIL_TEMPORARY_LOCKOUT - numberAt(countKey)),

    /** Seconds until the lockout ends, or 0 if there is none. After a lockout, this also resets the count of wrong PINs. */
    lockedSeconds(): number {
      const until = numberAt(lockedUntilKey);
      const left = until - now();
      // If the clock was wrong when the lockout began, or was set back since, the lockout would last too long. So it never lasts longer
      // than 15 minutes from now.
      if (left > PIN_LOCKOUT_MS) writeLocal(lockedUntilKey, String(now() + PIN_LOCKOUT_MS));
      if (left > 0) return Math.ceil(Math.min(left, PIN_LOCKOUT_MS) / 1_000);
      if (until) clear();
      return 0;
    },

    fail(): void {
      const count = numberAt(countKey) + 1;
      writeLocal(countKey, String(count));
      if (count >= WRONG_PINS_UNTIL_TEMPORARY_LOCKOUT) writeLocal(lockedUntilKey, String(now() + PIN_LOCKOUT_MS));
    },
  };
}
