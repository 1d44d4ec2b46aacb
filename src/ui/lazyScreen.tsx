import { type ComponentType, useEffect, useState } from 'react';
import { isServerReachable } from '../foundation/bootReloadGuard';
import { reloadFailedStyles } from './failedStyles';

const SCREEN_LOAD_RETRY_DELAY_MS = 1_000;

/**
 * Loads a screen. Without a network it retries until there is one, because an error would break the whole app. With a network, only the
 * second failure is an error, because the connection may have broken during the first attempt.
 */
async function loadWithRetries(load: () => Promise<void>, isSecond = false): Promise<void> {
  try {
    await load();
  } catch (error) {
    const isThere = await isServerReachable();
    if (isThere && isSecond) throw error;
    await new Promise((resolve) => setTimeout(resolve, SCREEN_LOAD_RETRY_DELAY_MS));
    return loadWithRetries(load, isThere);
  }
}

/**
 * A screen in a file of its own, which is loaded when the screen is first drawn, or earlier by `preload`. Until then, `Placeholder` is
 * shown. React's own `lazy` would show it for at least 300 ms, even if the file is already there.
 */
export function lazyScreen<P extends object>(load: () => Promise<ComponentType<P>>, Placeholder?: ComponentType) {
  let Screen: ComponentType<P> | undefined;

  async function preload() {
    const loaded = await load();
    await reloadFailedStyles();
    // Keep the component that was loaded first. For another one, React would reset the screen, and the user would lose what they typed.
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
      loadWithRetries(preload).then(() => drawAgain({}), fail);
    }, []);
    return Screen ? <Screen {...props} /> : Placeholder && <Placeholder />;
  }

  return Object.assign(LazyScreen, { preload });
}
