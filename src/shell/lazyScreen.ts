import { type ComponentType, lazy } from 'react';
import { fetchLostStyles } from './bootReloadGuard';

/** Where no network is, the screen waits for one: a failure would take the whole app with it. */
async function fetchPatiently<T>(load: () => Promise<T>): Promise<T> {
  try {
    const screen = await load();
    await fetchLostStyles();
    return screen;
  } catch (error) {
    if (navigator.onLine) throw error;
    await new Promise((back) => addEventListener('online', back, { once: true }));
    return fetchPatiently(load);
  }
}

/** A screen in a file of its own, fetched when it is first drawn, or earlier by `preload`. */
export const lazyScreen = <P>(load: () => Promise<ComponentType<P>>) =>
  Object.assign(
    lazy(async () => ({ default: await fetchPatiently(load) })),
    { preload: load },
  );
