/** Looks for texts whose time has come. Timers of hidden pages come late, so it looks at once when the page is seen again. */
import type { App } from '../foundation/app';

const LOOK_EVERY_MS = 5_000;

export function sendScheduled({ services }: App): () => void {
  const look = () =>
    void services.scheduledMessages
      .checkAndDispatch()
      .catch((error) => console.warn('[ScheduledMessages] not sent', error));
  const whenSeen = () => document.hidden || look();
  look();
  const timer = setInterval(look, LOOK_EVERY_MS);
  window.addEventListener('focus', look);
  document.addEventListener('visibilitychange', whenSeen);
  return () => {
    clearInterval(timer);
    window.removeEventListener('focus', look);
    document.removeEventListener('visibilitychange', whenSeen);
  };
}
