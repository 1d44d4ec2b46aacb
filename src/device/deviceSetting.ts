/**
 * One choice of the user for this device, kept in local storage. Every tab reads the same entry and hears of each change. Where
 * storage refuses a choice, it still holds in its own tab.
 */
import { readLocal, removeLocal, writeLocal } from './localStore';
import type { LocalKey } from './persistedNames';

export type SettingForm<T> = {
  /** What a stored text says. One that says nothing gives undefined or an error, and counts as none. */
  read(text: string): T | undefined;
  write(value: T): string;
  /** What holds until the user chooses. */
  initial(): T;
};

export type DeviceSetting<T> = {
  key: LocalKey;
  get(): T;
  set(value: T): void;
  /** Sets what must outlive the page: false, and nothing has changed, where it cannot be stored. */
  store(value: T): boolean;
  /** As if the user had never chosen. */
  reset(): void;
  /** Tells of every change from now on, whichever tab makes it. Returns the undo. */
  subscribe(tell: (value: T) => void): () => void;
};

const unstoredListeners = new Set<() => void>();

/** Tells of each choice that storage has refused: it goes with the page. Returns the undo. */
export function onUnstored(tell: () => void): () => void {
  unstoredListeners.add(tell);
  return () => void unstoredListeners.delete(tell);
}

/** For whoever keeps a choice in a record of its own. */
export function tellUnstored(): void {
  for (const tell of [...unstoredListeners]) tell();
}

export function createDeviceSetting<T>(key: LocalKey, { read, write, initial }: SettingForm<T>): DeviceSetting<T> {
  const followers = new Set<() => void>();
  /** The text that storage refused. */
  let unstored: string | null = null;
  let last: { text: string; value: T } | undefined;

  function parse(text: string): T {
    try {
      return read(text) ?? initial();
    } catch {
      return initial();
    }
  }

  function get(): T {
    const text = unstored ?? readLocal(key);
    if (text === null) return initial();
    // React compares: what has not changed must be the same object.
    if (last?.text !== text) last = { text, value: parse(text) };
    return last.value;
  }

  function changed(refused: string | null = null): void {
    unstored = refused;
    for (const tell of [...followers]) tell();
  }

  function store(value: T): boolean {
    const isStored = writeLocal(key, write(value));
    if (isStored) changed();
    return isStored;
  }

  /** Only other tabs cause it. Without a key, everything was cleared. */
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
      tellUnstored();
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
