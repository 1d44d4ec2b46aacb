/**
 * Removes disappearing messages when their time is over. This pauses while the page is hidden, and continues as soon as the user returns.
 */

import type { App } from '../foundation/app';
import { sharedClock } from '../foundation/clock';
import { correctFutureTimes } from '../messaging/correctFutureTimes';
import { deleteOverdue, sweepExpired as sweep } from '../messaging/overdue';

const CHECK_ALL_CHATS_FOR_EXPIRED_MESSAGES_INTERVAL_MS = 1_000;

export function sweepExpired({ store, services }: App): () => void {
  function sweepNow() {
    sweep(store, sharedClock.now(), sharedClock.isSure());
    deleteOverdue(store, sharedClock.isOver);
  }
  const tick = () => void (document.hidden || sweepNow());
  // Remove the disappearing messages whose time ended while the app was closed.
  sweepNow();
  const timer = setInterval(tick, CHECK_ALL_CHATS_FOR_EXPIRED_MESSAGES_INTERVAL_MS);
  document.addEventListener('visibilitychange', tick);
  const stop = sharedClock.onKnown(() => {
    correctFutureTimes(store, services, sharedClock);
    tick();
  });
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', tick);
    stop();
  };
}
