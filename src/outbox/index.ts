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

const SEND_EVERY_MS = 15_000;

/** What has yet to reach the gateway, to look at and to decide on. It leaves by itself. */
export const outbox = {
  texts: () => import('./texts').then(({ outboxTexts }) => ({ outbox: outboxTexts })),
  life:
    async () =>
    ({ store, services }) => ({
      start: () => [
        every(SEND_EVERY_MS, () => {
          void services.messageOutbox.wakeWhenDue();
          services.messageOutbox.failLost().catch(() => undefined);
          // The tab that was uploading may have been closed.
          void services.mediaOutbox.flush();
          if (store.get().myWaitingPhoto) void services.profilePhoto.sendWaiting();
        }),
      ],
    }),
  sheets: { outbox: () => import('./OutboxSheet').then((module) => module.OutboxSheet) },
} satisfies Feature;
