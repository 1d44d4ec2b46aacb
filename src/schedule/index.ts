import type { Feature } from '../foundation/features';
import type { Did } from '../foundation/records';
import type { scheduleSendTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    /** For the text that stands in a conversation's composer. */
    scheduleSend: { did: Did; draftText: string };
    /** What waits for its time in a conversation. */
    scheduledQueue: { did: Did };
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    scheduleSend: typeof scheduleSendTexts;
  }
}

/** Writing now what is sent later. */
export const schedule = {
  texts: () => import('./texts').then(({ scheduleSendTexts }) => ({ scheduleSend: scheduleSendTexts })),
  sheets: {
    scheduleSend: () => import('./ScheduleSendSheet').then((module) => module.ScheduleSendSheet),
    scheduledQueue: () => import('./ScheduledQueueSheet').then((module) => module.ScheduledQueueSheet),
  },
} satisfies Feature;
