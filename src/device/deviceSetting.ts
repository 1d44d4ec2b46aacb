/**
 * A setting that the user chose for this device, kept in local storage. All tabs share it and hear of each change. If local storage refuses
 * a new value, only the tab that set the value uses it, until that page is closed.
 */
import { readLocal, removeLocal, writeLocal } from './localStore';
import type { LocalKey } from './persistedNames';

export type SettingFormat<T> = {
  /**
   * Converts the stored text to the setting's value. If the text is invalid, this returns undefined or throws, and the initial value is
   * used.
   */
  read(text: string): T | undefined;
  write(value: T): string;
  /** The value of the setting until the user chooses one. */
  initial(): T;
};

export type DeviceSetting<T> = {
  key: LocalKey;
  get(): T;
  set(value: T): void;
  /**
   * Sets a value that must not be lost when the page is closed. If local storage refuses the value, the setting keeps its former value, and
   * the result is false.
   */
  store(value: T): boolean;
  /** Resets the setting to its initial value, as if the user had never chosen one. */
  reset(): void;
  /** Calls `tell` with each new value, whichever tab sets it. Returns a function to unsubscribe. */
  subscribe(tell: (value: T) => void): () => void;
};

const unstoredListeners = new Set<() => void>();

/**
 * Calls `tell` when local storage refuses a setting. The setting is then lost when the page is closed. Returns a function to unsubscribe.
 */
export function onSettingRefused(tell: () => void): () => void {
  unstoredListeners.add(tell);
  return () => void unstoredListeners.delete(tell);
}

/**
 * Reports that local storage has refused to store a setting. For settings that are not made by `createDeviceSetting`, which reports this
 * itself.
 */
export function reportSettingRefused(): void {
  for (const tell of [...unstoredListeners]) tell();
}

export function createDeviceSetting<T>(key: LocalKey, { read, write, initial }: SettingFormat<T>): DeviceSetting<T> {
  const followers = new Set<() => void>();
  /** The setting's current value as text, if local storage refused to store it. */
  let refusedText: string | null = null;
  let last: { text: string; value: T } | undefined;

  function parse(text: string): T {
    try {
      return read(text) ?? initial();
    } catch {
      return initial();
    }
  }

  function get(): T {
    const text = refusedText ?? readLocal(key);
    if (text === null) return initial();
    // While the setting does not change, always return the same object, because React takes a different object for a changed value.
    if (last?.text !== text) last = { text, value: parse(text) };
    return last.value;
  }

  function changed(refused: string | null = null): void {
    refusedText = refused;
    for (const tell of [...followers]) tell();
  }

  function store(value: T): boolean {
    const isStored = writeLocal(key, write(value));
    if (isStored) changed();
    return isStored;
  }

  /** Browsers send the `storage` event only for changes by other tabs. Its key is null if all of local storage was cleared. */
  const onStorage = (event: StorageEvent) => {
    if (event.key === key || event.key === null) changed();
  };

  return {
    key,
    get,
    store,
    set(value) {
      if (store(value)) return;
      changed(write(value));
      reportSettingRefused();
    },
    reset() {
      removeLocal(key);
      changed();
    },
    subscribe(tell) {
      const follower = () => tell(get());
      if (!followers.size) globalThis.addEventListener?.('storage', onStorage);
      followers.add(follower);
      return () => {
        followers.delete(follower);
        if (!followers.size) globalThis.removeEventListener?.('storage', onStorage);
      };
    },
  };
}
