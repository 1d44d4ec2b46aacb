/**
 * Access to session storage, which belongs to one tab and survives reloads. If session storage is missing or forbidden, reading returns
 * null and writing returns false.
 */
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
    // Session storage is missing or forbidden, so it contains nothing to remove.
  }
}
