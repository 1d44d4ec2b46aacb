import type { App } from '../../foundation/app';
import { sharedClock, sharedNow } from '../../foundation/clock';
import type { Feature } from '../../foundation/features';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { nextMessageId } from '../messageClock';

const fetchServices = () => import('./createReceiving');

/** What others send. Nothing arrives before an account is open. */
export const receiving = {
  life: () => fetchServices().then(({ createIntroduction }) => createIntroduction),
  sessionServices: async () => {
    const { createReceiving } = await fetchServices();
    return (app: App) =>
      createReceiving({ ...app, now: sharedNow, clock: sharedClock, nextMessageId, fetch: fetchWithTimeout });
  },
} satisfies Feature;
