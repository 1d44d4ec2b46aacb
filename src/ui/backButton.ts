import type { LayerStack } from './layers';

/**
 * Chromium on Android hands Back to the page while a CloseWatcher waits for it; otherwise Back would leave the page
 * with a sheet still open. Elsewhere the same object would answer Escape a second time.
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
    // One watcher answers once. What is still open gets the next.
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
