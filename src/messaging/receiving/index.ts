import type { App } from '../../foundation/app';
import { sharedClock, sharedNow } from '../../foundation/clock';
import type { Feature } from '../../foundation/features';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { nextMessageId } from '../messageClock';

const fetchServices = () => import('./createReceiving');

/** The feature that receives messages and signals. Its services are loaded when an account is opened, because nothing can arrive before. */
export const receiving = {
  life: () => fetchServices().then(({ createIntroduction }) => createIntroduction),
  sessionServices: async () => {
    const { createReceiving } = await fetchServices();
    return (app: App) =>
      createReceiving({ ...app, now: sharedNow, clock: sharedClock, nextMessageId, fetch: fetchWithTimeout });
  },
} satisfies Feature;
