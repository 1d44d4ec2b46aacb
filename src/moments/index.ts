import { kv } from '../device/kv';
import type { App } from '../foundation/app';
import { sharedClock, sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import { nextMessageId } from '../messaging/messageClock';
import { emptyMoments } from './momentsState';
import type { momentsTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    /** The screen with the feed, which shows the posts of the user and their friends. */
    moments: object;
    newChannel: object;
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    moments: typeof momentsTexts;
  }
}

/** The feed, in which friends share photos and texts with the people they choose. */
export const moments = {
  state: () => ({ moments: emptyMoments }),
  texts: () => import('./texts').then(({ momentsTexts }) => ({ moments: momentsTexts })),
  sessionServices: async () => {
    const [{ createMomentsStore }, { createMomentsActions }] = await Promise.all([
      import('./momentsStore'),
      import('./momentsActions'),
    ]);
    return (app: App) => {
      const deps = { ...app, kv, now: sharedNow, clock: sharedClock, nextMessageId, locks: navigator.locks };
      const prepare = async (file: File) => (await import('../messaging/media/prepareFile')).prepareFile(file);
      return { momentsStore: createMomentsStore(deps), momentsActions: createMomentsActions({ ...deps, prepare }) };
    };
  },
  life: async () => {
    const { followChannels } = await import('./channels/channelContacts');
    return (app) => ({ start: () => [app.services.momentsActions.start(), followChannels(app)] });
  },
  sheets: {
    moments: () => import('./feed/MomentsShell').then((module) => module.MomentsShell),
    newChannel: () => import('./channels/ChannelCreateModal').then((module) => module.ChannelCreateModal),
  },
  controls: ({ services }) => ({ moments: (event, arrival) => services.momentsActions.takeEvent(event, arrival) }),
  backups: ({ services }) => ({
    moments: {
      pack: () => services.momentsStore.pack(),
      takeIn: (packed, owner) => services.momentsStore.takeIn(packed, owner),
    },
  }),
  outbound: ({ services }) => ({ moments: { flush: () => services.momentsActions.flush() } }),
} satisfies Feature;
