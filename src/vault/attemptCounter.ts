/** Counts wrong PINs. The fifth locks for a quarter of an hour, the right PIN included. */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';

const MAX_ATTEMPTS = 5;
const LOCKOUT_MS = 900_000;

type Deps = { countKey: LocalKey; lockedUntilKey: LocalKey; now?(): number };

export function createAttemptCounter({ countKey, lockedUntilKey, now = () => Date.now() }: Deps) {
  const numberAt = (key: LocalKey) => Number.parseInt(readLocal(key) ?? '', 10) || 0;

  function clear(): void {
    removeLocal(countKey);
    removeLocal(lockedUntilKey);
  }

  return {
    clear,
    remainingAttempts: (): number => Math.max(0, MAX_ATTEMPTS - numberAt(countKey)),

    /** 0 when PINs are taken. The first question after a lockout also ends the count. */
    lockedSeconds(): number {
      const until = numberAt(lockedUntilKey);
      const left = until - now();
      // The clock was ahead, or has been set back.
      if (left > LOCKOUT_MS) writeLocal(lockedUntilKey, String(now() + LOCKOUT_MS));
      if (left > 0) return Math.ceil(Math.min(left, LOCKOUT_MS) / 1_000);
      if (until) clear();
      return 0;
    },

    fail(): void {
      const count = numberAt(countKey) + 1;
      writeLocal(countKey, String(count));
      if (count >= MAX_ATTEMPTS) writeLocal(lockedUntilKey, String(now() + LOCKOUT_MS));
    },
  };
}
