/** Session storage: it belongs to one tab and survives reloads. If it is missing or forbidden, reading gives null and writing false. */
import type { SessionKey } from './persistedNames';

export function readSession(key: SessionKey): string | null {
  try {
    return sessionStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeSession(key: SessionKey, value: string): boolean {
  try {
    sessionStorage.setItem(key, value);
    return true;
  } catch {
    return false;
  }
}

export function removeSession(key: SessionKey): void {
  try {
    sessionStorage.removeItem(key);
  } catch {
    // Storage is missing or forbidden, so nothing was stored.
  }
}
