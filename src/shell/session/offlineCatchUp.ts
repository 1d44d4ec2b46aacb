import { sharedNow } from '../../foundation/clock';
import type { MessageId } from '../../foundation/records';

/** For a moment after each login, messages are counted, to tell the user how many came while they were offline. */
const MISSED_MESSAGE_COUNTING_TIME_AFTER_LOGIN_MS = 4_000;
const MISSED_MESSAGES_NOTICE_DEBOUNCE_MS = 900;

export type OfflineCatchUp = ReturnType<typeof createOfflineCatchUp>;

declare module '../../foundation/app' {
  interface Services {
    offlineCatchUp: OfflineCatchUp;
  }
}

export function createOfflineCatchUp({ now = sharedNow, isVisible = () => !document.hidden } = {}) {
  let windowEnd = 0;
  let count = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let onSummary: ((count: number) => void) | undefined;
  let isFirst = true;

  function summarise() {
    const total = count;
    count = 0;
    windowEnd = 0;
    if (total) onSummary?.(total);
  }

  return {
    /**
     * Starts to count missed messages after a login. If the page was opened in the background, its first login is skipped, because nobody
     * would see the notice.
     */
    startWindow(report: (count: number) => void): void {
      const opens = !isFirst || isVisible();
      isFirst = false;
      if (!opens) return;
      clearTimeout(timer);
      windowEnd = now() + MISSED_MESSAGE_COUNTING_TIME_AFTER_LOGIN_MS;
      count = 0;
      onSummary = report;
    },
    /** Counts a message that arrived while the user was offline. Ignores messages that were written after the login. */
    countMessage(id: MessageId): void {
      if (now() > windowEnd || id > windowEnd - MISSED_MESSAGE_COUNTING_TIME_AFTER_LOGIN_MS) return;
      count++;
      clearTimeout(timer);
      timer = setTimeout(summarise, MISSED_MESSAGES_NOTICE_DEBOUNCE_MS);
    },
  };
}
