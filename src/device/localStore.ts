/**
 * Access to local storage, but only to the keys that are listed in `persistedNames`. If local storage is missing, full or forbidden,
 * reading returns null and writing returns false.
 */
import type { LocalKey } from './persistedNames';

/** A key in local storage that is listed in `persistedNames`, or such a key followed by a suffix. */
export type LocalName = LocalKey | `${LocalKey}:${string}` | `${'halvex_device_roster_v1'}_${string}`;

export function readLocal(key: LocalName): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeLocal(key: LocalName, value: string): boolean {
  try {
    localStorage.setItem(key, value);
    return true;
  } catch {
    return false;
  }
}

export function removeLocal(key: LocalName): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Local storage is missing or forbidden, so it contains nothing to remove.
  }
}

/** Reads a JSON value from local storage. Null if it is missing or invalid. The caller has to check its type. */
export function readLocalJson(key: LocalName): unknown {
  try {
    return JSON.parse(readLocal(key) ?? 'null');
  } catch {
    return null;
  }
}

export const writeLocalJson = (key: LocalName, value: unknown): boolean => writeLocal(key, JSON.stringify(value));

/** All keys in local storage that begin with `start`. */
export function localNames(start: LocalName): LocalName[] {
  try {
    const names = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? '');
    return names.filter((name): name is LocalName => name.startsWith(start));
  } catch {
    return [];
  }
}
