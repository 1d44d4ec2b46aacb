import { type ComponentType, useEffect, useState } from 'react';
import { isServerReachable } from '../foundation/bootReloadGuard';
import { reloadFailedStyles } from './failedStyles';

const SCREEN_LOAD_RETRY_DELAY_MS = 1_000;

/**
 * Loads the code of a screen. If the gateway cannot be reached, this tries again until it can, because an error would break the whole app.
 * If the gateway can be reached, only the second failure in a row is an error, because the connection may have been interrupted during the
 * first attempt.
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
 * Makes a component whose code is in a file of its own. The file is loaded when the component is first drawn, or earlier by `preload`.
 * Until then, `Placeholder` is shown. React's own `lazy` would show the placeholder for at least 300 ms, even if the file is already
 * loaded.
 */
export function lazyScreen<P extends object>(load: () => Promise<ComponentType<P>>, Placeholder?: ComponentType) {
  let Screen: ComponentType<P> | undefined;

  async function preload() {
    const loaded = await load();
    await reloadFailedStyles();
    // If the file of this screen is loaded a second time, keep the component from the first time. React would take the new one for a
    // different screen, and the user would lose what they have typed.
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
