/** Takes disappearing messages away when their time has come, and at once when the page is seen again. */

import type { App } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { withoutExpired } from '../../foundation/expiry';

const TICK_MS = 1_000;

export function sweepExpired({ store }: App): () => void {
  const tick = () => document.hidden || store.set('conversations', (all) => withoutExpired(all, sharedNow()));
  const timer = setInterval(tick, TICK_MS);
  document.addEventListener('visibilitychange', tick);
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', tick);
  };
}
