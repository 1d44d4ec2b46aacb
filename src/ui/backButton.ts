import type { LayerStack } from './layers';

/**
 * Makes the Back button of Android close what is open above the screens. Otherwise it would leave the page. Chromium lets a page handle
 * Back while the page has a CloseWatcher, so this creates one while something is open. On other systems this does nothing, because there
 * the CloseWatcher would handle the Escape key a second time.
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
    // A CloseWatcher can only be used once. If another layer is still open, `follow` creates a new one.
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
