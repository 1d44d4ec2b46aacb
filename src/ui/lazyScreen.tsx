import { type ComponentType, useEffect, useState } from 'react';
import { isPageThere } from '../foundation/bootReloadGuard';
import { fetchLostStyles } from './lostStyles';

const RETRY_MS = 1_000;

/**
 * Where no network is, the screen waits for its file: a failure would take the whole app with it. One that came while the line was
 * breaking says nothing of the file, so only a second one counts.
 */
async function patiently(load: () => Promise<void>, isSecond = false): Promise<void> {
  try {
    await load();
  } catch (error) {
    const isThere = await isPageThere();
    if (isThere && isSecond) throw error;
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    return patiently(load, isThere);
  }
}

/**
 * A screen in a file of its own, fetched when it is first drawn, or earlier by `preload`. `Meanwhile` stands in its place until it
 * is there, and not a moment longer: React's own `lazy` would keep it there for 300 ms, even when the file came long ago.
 */
export function lazyScreen<P extends object>(load: () => Promise<ComponentType<P>>, Meanwhile?: ComponentType) {
  let Screen: ComponentType<P> | undefined;

  async function preload() {
    const loaded = await load();
    await fetchLostStyles();
    // Once: another component in its place would begin anew, and lose what was typed there.
    Screen ??= loaded;
  }

  function LazyScreen(props: P) {
    const [, drawAgain] = useState({});
    useEffect(() => {
      if (Screen) return;
      const fail = (error: unknown) =>
        drawAgain(() => {
          throw error;
        });
      patiently(preload).then(() => drawAgain({}), fail);
    }, []);
    return Screen ? <Screen {...props} /> : Meanwhile && <Meanwhile />;
  }

  return Object.assign(LazyScreen, { preload });
}
