import { AsyncLocalStorage } from 'node:async_hooks';
import { vi } from 'vitest';

/** A local storage that exists only in memory. */
export function memoryStorage(): Storage {
  const items = new Map<string, string>();
  return {
    get length() {
      return items.size;
    },
    clear: () => items.clear(),
    key: (index) => [...items.keys()][index] ?? null,
    getItem: (key) => items.get(key) ?? null,
    setItem: (key, value) => void items.set(key, String(value)),
    removeItem: (key) => void items.delete(key),
  };
}

/** Gives a test in Node a page address and an empty local storage. Undo it with `vi.unstubAllGlobals()`. */
export function stubPage(address = 'https://halvex.example/'): void {
  vi.stubGlobal('location', new URL(address));
  vi.stubGlobal('localStorage', memoryStorage());
}

/**
 * Gives each device of a test its own local storage, although the apps of all devices run in one process. `onDevice` runs `work`, and the
 * asynchronous code that it starts, with the storage of that device.
 */
export function stubDevices() {
  const current = new AsyncLocalStorage<Storage>();
  const shared = memoryStorage();
  const ofDevice = new Proxy(shared, { get: (_, name) => Reflect.get(current.getStore() ?? shared, name) });
  vi.stubGlobal('localStorage', ofDevice);
  return { onDevice: <R>(storage: Storage, work: () => R): R => current.run(storage, work) };
}
