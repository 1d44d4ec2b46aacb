import { type LocalName, readLocalJson, writeLocalJson } from './localStore';

/**
 * Local storage has no transactions, so two tabs can overwrite each other's changes. For this long after changing a value, a tab checks
 * whether another tab has overwritten the change. If so, it makes the change again.
 */
const REDO_CHANGES_OVERWRITTEN_BY_OTHER_TABS_WITHIN_MS = 3_000;

/**
 * To be called after changing a value in local storage. Calls `redo` if another tab writes the same key soon afterwards. It may not have
 * known of the change.
 */
export function redoIfOverwritten(key: LocalName, redo: () => void): void {
  // If the `storage` event has no new value, another tab has deleted the key, for example by signing out. Then do not store the value
  // again.
  const onStorage = (event: StorageEvent) => event.key === key && event.newValue !== null && redo();
  globalThis.addEventListener?.('storage', onStorage);
  setTimeout(
    () => globalThis.removeEventListener?.('storage', onStorage),
    REDO_CHANGES_OVERWRITTEN_BY_OTHER_TABS_WITHIN_MS,
  );
}

/**
 * Changes a JSON value in local storage, and changes it again if another tab overwrites it. If there is nothing to change, `edit` must
 * return the object that it was given. Returns false if local storage refuses the new value.
 */
export function editLocalJson(key: LocalName, edit: (stored: unknown) => unknown): boolean {
  function apply(): boolean {
    const stored = readLocalJson(key);
    const next = edit(stored);
    return next === stored || writeLocalJson(key, next);
  }
  if (!apply()) return false;
  redoIfOverwritten(key, apply);
  return true;
}
