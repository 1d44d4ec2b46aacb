import { type LocalName, readLocalJson, writeLocalJson } from './localStore';

/**
 * Local storage has no transactions, so two tabs can overwrite each other's changes. For this long after a change, a tab repeats the change
 * if another tab has overwritten it.
 */
const WATCH_STORAGE_FOR_OVERWRITES_MS = 3_000;

/**
 * Changes a stored JSON value, and changes it again if another tab overwrites it. `edit` must return the same object if there is nothing to
 * change. False if storage refuses the new value.
 */
export function editLocalJson(key: LocalName, edit: (stored: unknown) => unknown): boolean {
  function apply(): boolean {
    const stored = readLocalJson(key);
    const next = edit(stored);
    return next === stored || writeLocalJson(key, next);
  }
  // If the event has no new value, the key was deleted, for example by signing out. Then nothing may be written again.
  const onStorage = (event: StorageEvent) => event.key === key && event.newValue !== null && apply();
  if (!apply()) return false;
  globalThis.addEventListener?.('storage', onStorage);
  setTimeout(() => globalThis.removeEventListener?.('storage', onStorage), WATCH_STORAGE_FOR_OVERWRITES_MS);
  return true;
}
