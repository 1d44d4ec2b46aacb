import type { App } from '../../foundation/app';
import { sharedClock, sharedNow } from '../../foundation/clock';
import type { Feature } from '../../foundation/features';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { nextMessageId } from '../messageClock';

/** What others send. Nothing arrives before an account is open. */
export const receiving = {
  sessionServices: async () => {
    const { createReceiving } = await import('./createReceiving');
    return (app: App) =>
      createReceiving({ ...app, now: sharedNow, clock: sharedClock, nextMessageId, fetch: fetchWithTimeout });
  },
} satisfies Feature;
