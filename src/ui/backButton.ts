import type { LayerStack } from './layers';

/**
 * On Android, the browser's Back button would leave the page even while a sheet is open. Chromium lets a page handle Back as long as the
 * page has a CloseWatcher, so this creates one while something is open. On other systems, the CloseWatcher would handle Escape a second
 * time, so there this does nothing.
 */
export function waitForBack(
  layers: LayerStack,
  page: { CloseWatcher?: typeof CloseWatcher; navigator: { userAgent: string } } = window,
): () => void {
  const Watcher = page.CloseWatcher;
  if (!Watcher || !/Android/i.test(page.navigator.userAgent)) return () => {};
  let watcher: CloseWatcher | null = null;

  function follow() {
    if (layers.canClose() === Boolean(watcher) || !Watcher) return;
    if (watcher) {
      watcher.destroy();
      watcher = null;
      return;
    }
    watcher = new Watcher();
    // A CloseWatcher fires only once, so make a new one if something is still open.
    watcher.onclose = () => {
      watcher = null;
      layers.closeTop();
      follow();
    };
  }
  const stop = layers.subscribe(follow);
  follow();
  return () => {
    stop();
    watcher?.destroy();
  };
}
