/** An open thread is an entry of the page's history, so that the phone's Back leaves the thread and not the app. */
const THREAD_HISTORY_KEY = 'hvThreadV1';

export const isThreadHistoryState = (state: unknown): boolean =>
  typeof state === 'object' && state !== null && Boolean((state as Record<string, unknown>)[THREAD_HISTORY_KEY]);

export function pushThreadHistoryState(): void {
  try {
    if (!isThreadHistoryState(history.state)) history.pushState({ [THREAD_HISTORY_KEY]: true }, '');
  } catch {
    // Some browsers refuse many entries in a short time: Back then leaves the app, and nothing else is lost.
  }
}

/** After a thread was left in another way than by Back, or the page was loaded anew: else the next Back would do nothing. */
export function dropThreadHistoryState(): void {
  if (isThreadHistoryState(globalThis.history?.state)) history.back();
}
