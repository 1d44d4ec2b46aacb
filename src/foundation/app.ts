/**
 * The run-time state and the services of the whole app, as every screen and service sees them.
 * Both interfaces start empty: each subsystem adds its members by declaration merging, and the shell fills them,
 * so a forgotten part does not compile.
 */
import { createContext, useContext, useSyncExternalStore } from 'react';

// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface AppState {}
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging
export interface Services {}

/** What whoever works beside the screens gets. */
export type App = { readonly store: Store; readonly services: Services };

/** A value, or a function from the newest value to the next one. */
export type Next<T> = T | ((old: T) => T);

export type Store<S = AppState> = {
  get(): Readonly<S>;
  set<K extends keyof S>(key: K, next: Next<S[K]>): void;
  /** Listeners hear once of everything that `change` sets, when it is done. */
  together(change: () => void): void;
  subscribe(listener: () => void): () => void;
};

/** Everything is synchronous: after `set` or `together` returns, `get` gives the new value and every listener has run. */
export function createStore<S extends object = AppState>(initial: S): Store<S> {
  let state = initial;
  const listeners = new Set<() => void>();
  /** Null while nothing is held back; else whether there is something to tell. */
  let heldBack: boolean | null = null;
  function tell() {
    if (heldBack !== null) heldBack = true;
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
      if (heldBack !== null) return change();
      heldBack = false;
      try {
        change();
      } finally {
        const isChanged = heldBack;
        heldBack = null;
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

/** `selector` returns a primitive or something already in the state, never a fresh object. */
export function useApp<T>(selector: (state: Readonly<AppState>) => T): T {
  const { store } = useAppContext();
  return useSyncExternalStore(store.subscribe, () => selector(store.get()));
}

export const useStore = (): Store => useAppContext().store;
export const useServices = (): Services => useAppContext().services;
