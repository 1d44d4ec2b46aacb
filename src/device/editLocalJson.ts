import { type LocalName, readLocalJson, writeLocalJson } from './localStore';

/** Two tabs may write at the same time, neither of which has seen the other's. So long each one looks after its own change. */
const LOOK_AFTER_MS = 3_000;

/**
 * Changes what is stored now, and once more what another tab writes without having seen that. `edit` gives back the same value
 * where nothing is left to change. False where there is no room for it.
 */
export function editLocalJson(key: LocalName, edit: (stored: unknown) => unknown): boolean {
  function apply(): boolean {
    const stored = readLocalJson(key);
    const next = edit(stored);
    return next === stored || writeLocalJson(key, next);
  }
  // Without a new value, everything was cleared.
  const onStorage = (event: StorageEvent) => event.key === key && event.newValue !== null && apply();
  if (!apply()) return false;
  globalThis.addEventListener?.('storage', onStorage);
  setTimeout(() => globalThis.removeEventListener?.('storage', onStorage), LOOK_AFTER_MS);
  return true;
}
