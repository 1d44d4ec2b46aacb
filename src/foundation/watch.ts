import type { AppState, Store } from './app';

/** Runs `effect` now, and again whenever the selected part of the state changes. Returns a function that unsubscribes. */
export function watch<T>(
  store: Store,
  select: (state: Readonly<AppState>) => T,
  effect: (value: T) => void,
): () => void {
  let last = select(store.get());
  effect(last);
  return store.subscribe(() => {
    const value = select(store.get());
    if (Object.is(value, last)) return;
    last = value;
    effect(value);
  });
}
