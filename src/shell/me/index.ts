import type { Feature } from '../../foundation/features';
import type { meTexts, profileTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    me: typeof meTexts;
    profile: typeof profileTexts;
  }
}

/**
 * The Me tab: how others see the user, and how the app looks and keeps its secrets. Home shows it and fetches its texts; it is no
 * feature, so whatever else it said here would reach nobody.
 */
export const me = {
  texts: () => import('./texts').then(({ meTexts, profileTexts }) => ({ me: meTexts, profile: profileTexts })),
} satisfies Pick<Feature, 'texts'>;
