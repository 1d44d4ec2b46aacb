/**
 * Tabs share their databases. When a newer build in another tab upgrades them, this page loads that build, too, once nothing would end with
 * it and everything is stored.
 */
import { onIdbUpgraded } from '../../device/idb';
import type { App } from '../../foundation/app';
import { isKept } from '../../messaging/stored/drafts';
import { isTyping } from '../../ui/isTyping';

/** A call that has just ended has yet to tell the other side. */
const CHECK_EVERY_MS = 1_000;

export function followUpgrade({ store, services }: App, reload = () => location.reload()): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;
  /** A page in the background has no one who types, though a field there keeps the focus. */
  const isInUse = () => services.unfinished.what() !== null || (isTyping() && document.hasFocus());

  async function loadWhenFree() {
    if (!isInUse()) {
      // On a full disk this fails: what is not stored would be lost.
      const isStored = await services.stateSaver.saveOrFail().then(
        () => true,
        () => false,
      );
      if (isStopped) return;
      // The user may have gone on meanwhile.
      if (isStored && !isInUse() && isKept(store.get())) return reload();
    }
    timer = setTimeout(loadWhenFree, CHECK_EVERY_MS);
  }

  const stop = onIdbUpgraded(() => {
    timer ??= setTimeout(loadWhenFree, CHECK_EVERY_MS);
  });
  return () => {
    isStopped = true;
    stop();
    clearTimeout(timer);
  };
}
