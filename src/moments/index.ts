import type { App } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import { emptyMoments } from './momentsState';

/** Friends share photos and a line with exactly the people whom they mean. */
export const moments = {
  state: () => ({ moments: emptyMoments }),
  sessionServices: async () => {
    const { createMomentsStore } = await import('./momentsStore');
    return (app: App) => ({ momentsStore: createMomentsStore({ ...app, now: sharedNow }) });
  },
} satisfies Feature;
