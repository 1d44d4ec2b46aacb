/*
 * Connects notifications to the app: it creates the push service, and says what happens on start
 * and login. The offer sheet, its logic and the texts are loaded by dynamic imports, so they cost
 * nothing until needed. Storing the user's own keys triggers the offer, and a login triggers a
 * resync.
 */
import type { Feature } from '../foundation/features';
import { createPlatformPush } from './platformPush';
import type { pushSheetTexts, pushTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    pushOffer: Record<never, never>;
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    push: typeof pushTexts;
    pushSheet: typeof pushSheetTexts;
  }
}

/** The feature that notifies the user of messages and calls, also while no page of the app is open. */
export const notifications = {
  services: (app) => ({ platformPush: createPlatformPush(app) }),
  life: async () => {
    const { maybeOfferPushOptIn } = await import('./pushOffer');
    return (app) => ({
      start: () => [app.services.ownKeys.onStored(() => void maybeOfferPushOptIn(app).catch(() => undefined))],
      // A failed resync must not disturb the login, so its error is dropped.
      login: () => void app.services.platformPush.resyncIfGranted().catch(() => undefined),
    });
  },
  texts: () =>
    import('./texts').then(({ pushTexts, pushSheetTexts }) => ({ push: pushTexts, pushSheet: pushSheetTexts })),
  sheets: { pushOffer: () => import('./PushOptInSheet').then((module) => module.PushOptInSheet) },
} satisfies Feature;
