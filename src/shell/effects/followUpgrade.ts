/**
 * Tabs share their databases. When a newer build in another tab upgrades them, this page reloads to get that build, too. It waits until
 * everything is stored and nothing unfinished would be lost.
 */
import { onIdbUpgraded } from '../../device/idb';
import type { App } from '../../foundation/app';
import { isKept } from '../../messaging/stored/drafts';
import { isTyping } from '../../ui/isTyping';

/** The time between two checks whether the page may reload. A call that has just ended also needs this time to tell the other side. */
const CHECK_IF_PAGE_MAY_RELOAD_INTERVAL_MS = 1_000;

export function followUpgrade({ store, services }: App, reload = () => location.reload()): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  /**
   * Whether the user is doing something that a reload would interrupt. In the background nobody types, even if a text field still has the
   * focus.
   */
  const isInUse = () => services.unfinished.what() !== null || (isTyping() && document.hasFocus());

  async function loadWhenFree() {
    if (!isInUse()) {
      // Saving fails on a full disk. Do not reload then, because that would lose what is not stored.
      const isStored = await services.stateSaver.saveOrFail().then(
        () => true,
        () => false,
      );
      if (isStopped) return;
      // Check again whether the page may reload, because the user may have started something, such as a call, while the state was being
      // stored.
      if (isStored && !isInUse() && isKept(store.get())) return reload();
    }
    timer = setTimeout(loadWhenFree, CHECK_IF_PAGE_MAY_RELOAD_INTERVAL_MS);
  }

  const stop = onIdbUpgraded(() => {
    timer ??= setTimeout(loadWhenFree, CHECK_IF_PAGE_MAY_RELOAD_INTERVAL_MS);
  });
  return () => {
    isStopped = true;
    stop();
    clearTimeout(timer);
  };
}
