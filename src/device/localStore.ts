/** Local storage under its known names. Storage may be missing, full or forbidden: reading then gives null, writing false. */
import type { LocalKey } from './persistedNames';

/** A key of the table, or one of a family that begins with it. */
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
    // Nothing was kept, so nothing is left.
  }
}

/** The stored JSON value, to be checked by the reader; null for a missing or unreadable one. */
export function readLocalJson(key: LocalName): unknown {
  try {
    return JSON.parse(readLocal(key) ?? 'null');
  } catch {
    return null;
  }
}

export const writeLocalJson = (key: LocalName, value: unknown): boolean => writeLocal(key, JSON.stringify(value));

/** All that begin so. */
export function localNames(start: LocalName): LocalName[] {
  try {
    const names = Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i) ?? '');
    return names.filter((name): name is LocalName => name.startsWith(start));
  } catch {
    return [];
  }
}
