import { every } from '../foundation/every';
import type { Feature } from '../foundation/features';
import type { outboxTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    outbox: Record<never, never>;
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    outbox: typeof outboxTexts;
  }
}

const OUTBOX_CHECK_INTERVAL_MS = 15_000;

/**
 * Shows the messages that have not reached the gateway yet. The app sends them automatically; the user can also have them sent now, or
 * cancel them.
 */
export const outbox = {
  texts: () => import('./texts').then(({ outboxTexts }) => ({ outbox: outboxTexts })),
  life:
    async () =>
    ({ store, services }) => ({
      start: () => [
        every(OUTBOX_CHECK_INTERVAL_MS, () => {
          void services.messageOutbox.wakeWhenDue();
          services.messageOutbox.failLost().catch(() => undefined);
          // The tab that began to upload an attachment may have been closed. So every open tab regularly continues unfinished uploads, but
          // only one tab at a time.
          void services.mediaOutbox.flush();
          if (store.get().myWaitingPhoto) void services.profilePhoto.sendWaiting();
        }),
      ],
    }),
  sheets: { outbox: () => import('./OutboxSheet').then((module) => module.OutboxSheet) },
} satisfies Feature;
