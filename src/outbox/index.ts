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

/** What has yet to reach the gateway, to look at and to decide on. It leaves by itself. */
export const outbox = {
  texts: () => import('./texts').then(({ outboxTexts }) => ({ outbox: outboxTexts })),
  sheets: { outbox: () => import('./OutboxSheet').then((module) => module.OutboxSheet) },
} satisfies Feature;
