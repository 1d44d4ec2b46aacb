import type { App } from '../../foundation/app';
import { sharedClock, sharedNow } from '../../foundation/clock';
import type { Feature } from '../../foundation/features';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { nextMessageId } from '../messageClock';

const fetchServices = () => import('./createReceiving');

/** Receives what other people send. Its services are loaded when an account is opened, because nothing arrives before. */
export const receiving = {
  life: () => fetchServices().then(({ createIntroduction }) => createIntroduction),
  sessionServices: async () => {
    const { createReceiving } = await fetchServices();
    return (app: App) =>
      createReceiving({ ...app, now: sharedNow, clock: sharedClock, nextMessageId, fetch: fetchWithTimeout });
  },
} satisfies Feature;
