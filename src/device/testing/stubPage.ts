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

/** Gives a test in Node a fake page with an address and an empty local storage. `vi.unstubAllGlobals()` removes them. */
export function stubPage(address = 'https://halvex.example/'): void {
  vi.stubGlobal('location', new URL(address));
  vi.stubGlobal('localStorage', memoryStorage());
}

/**
 * For tests in which the apps of several devices run in one process: gives each device its own local storage. `onDevice` runs `work`, and
 * the asynchronous code that it starts, with the local storage of that device.
 */
export function stubDevices() {
  const current = new AsyncLocalStorage<Storage>();
  const shared = memoryStorage();
  const ofDevice = new Proxy(shared, { get: (_, name) => Reflect.get(current.getStore() ?? shared, name) });
  vi.stubGlobal('localStorage', ofDevice);
  return { onDevice: <R>(storage: Storage, work: () => R): R => current.run(storage, work) };
}
