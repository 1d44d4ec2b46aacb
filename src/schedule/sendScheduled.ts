/**
 * Sends scheduled messages when their time has come. Browsers delay the timers of hidden pages, so this also looks for due messages when
 * the user returns to the page.
 */
import type { App } from '../foundation/app';

const SEND_DUE_SCHEDULED_MESSAGES_INTERVAL_MS = 5_000;

export function sendScheduled({ services }: App): () => void {
  const look = () =>
    void services.scheduledMessages
      .checkAndDispatch()
      .catch((error) => console.warn('[ScheduledMessages] not sent', error));
  const whenSeen = () => document.hidden || look();
  look();
  const timer = setInterval(look, SEND_DUE_SCHEDULED_MESSAGES_INTERVAL_MS);
  window.addEventListener('focus', look);
  document.addEventListener('visibilitychange', whenSeen);
  return () => {
    clearInterval(timer);
    window.removeEventListener('focus', look);
    document.removeEventListener('visibilitychange', whenSeen);
  };
}
