/** Takes disappearing messages away when their time has come, and at once when the page is seen again. */

import type { App } from '../foundation/app';
import { sharedClock } from '../foundation/clock';
import { correctFuture } from '../messaging/correctFuture';
import { deleteOverdue, sweepExpired as sweep } from '../messaging/overdue';

const TICK_MS = 1_000;

export function sweepExpired({ store, services }: App): () => void {
  function sweepNow() {
    sweep(store, sharedClock.now(), sharedClock.isSure());
    deleteOverdue(store, sharedClock.isOver);
  }
  const tick = () => void (document.hidden || sweepNow());
  // What went while the app was closed.
  sweepNow();
  const timer = setInterval(tick, TICK_MS);
  document.addEventListener('visibilitychange', tick);
  const stop = sharedClock.onKnown(() => {
    correctFuture(store, services, sharedClock);
    tick();
  });
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', tick);
    stop();
  };
}
