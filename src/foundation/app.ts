/**
 * The run-time state and the services of the whole app. Each subsystem adds its own to `AppState` and `Services` by declaration merging.
 * `shell/services.ts` creates all services, and does not compile if one is missing.
 */
import { createContext, useContext, useSyncExternalStore } from 'react';

// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface AppState {}
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Services {}

/** The store and the services, as code outside of React components gets them. */
export type App = { readonly store: Store; readonly services: Services };

/** A new value for the state, or a function that computes it from the current one. */
export type Next<T> = T | ((old: T) => T);

export type Store<S = AppState> = {
  get(): Readonly<S>;
  set<K extends keyof S>(key: K, next: Next<S[K]>): void;
  /** Batches changes of the state: listeners are called once, after `change` has returned. */
  together(change: () => void): void;
  subscribe(listener: () => void): () => void;
};

/**
 * Creates a store that works synchronously: after `set` or `together` has returned, `get` gives the new value and all listeners were
 * called.
 */
export function createStore<S extends object = AppState>(initial: S): Store<S> {
  let state = initial;
  const listeners = new Set<() => void>();
  /** Whether the state has changed since the current batch began. Null while no batch is running. */
  let hasBatchChanged: boolean | null = null;
  function tell() {
    if (hasBatchChanged !== null) hasBatchChanged = true;
    else for (const listener of [...listeners]) listener();
  }
  return {
    get: () => state,
    set(key, next) {
      const old = state[key];
      const value = typeof next === 'function' ? (next as (old: (typeof state)[typeof key]) => typeof old)(old) : next;
      if (Object.is(value, old)) return;
      state = { ...state, [key]: value };
      tell();
    },
    together(change) {
      if (hasBatchChanged !== null) return change();
      hasBatchChanged = false;
      try {
        change();
      } finally {
        const isChanged = hasBatchChanged;
        hasBatchChanged = null;
        if (isChanged) tell();
      }
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export const AppContext = createContext<App | null>(null);

function useAppContext() {
  const app = useContext(AppContext);
  if (!app) throw new Error('used outside the app');
  return app;
}

/** Reads a part of the state, and redraws the component when it changes. `selector` must not return a new object each time. */
export function useApp<T>(selector: (state: Readonly<AppState>) => T): T {
  const { store } = useAppContext();
  return useSyncExternalStore(store.subscribe, () => selector(store.get()));
}

export const useStore = (): Store => useAppContext().store;
export const useServices = (): Services => useAppContext().services;
