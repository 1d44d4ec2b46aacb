import { kv } from '../device/kv';
import type { App } from '../foundation/app';
import { sharedClock as clock, sharedNow as now } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import type { Did } from '../foundation/records';
import { nextMessageId } from '../messaging/messageClock';
import type { scheduleSendTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    /** A sheet in which the user chooses when the text in the composer is sent. */
    scheduleSend: { did: Did; draftText: string };
    /** A sheet with the scheduled messages of a conversation. */
    scheduledQueue: { did: Did };
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    scheduleSend: typeof scheduleSendTexts;
  }
}

/** Scheduled messages: the user writes them now, and the app sends them at a chosen time. */
export const schedule = {
  texts: () => import('./texts').then(({ scheduleSendTexts }) => ({ scheduleSend: scheduleSendTexts })),
  sessionServices: async () => {
    const { createScheduledMessages } = await import('../messaging/sending/scheduledMessages');
    return (app: App) => ({
      scheduledMessages: createScheduledMessages({ ...app, kv, now, clock, nextMessageId, locks: navigator.locks }),
    });
  },
  life: () => import('./sendScheduled').then((module) => (app) => ({ start: () => [module.sendScheduled(app)] })),
  sheets: {
    scheduleSend: () => import('./ScheduleSendSheet').then((module) => module.ScheduleSendSheet),
    scheduledQueue: () => import('./ScheduledQueueSheet').then((module) => module.ScheduledQueueSheet),
  },
} satisfies Feature;
