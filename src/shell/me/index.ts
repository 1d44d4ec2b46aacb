import type { Feature } from '../../foundation/features';
import type { meTexts, profileTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    me: typeof meTexts;
    profile: typeof profileTexts;
  }
}

/**
 * The Me tab: the user's profile and the settings. The home screen loads it with its texts. It is not in the list of features, so only its
 * texts are defined here.
 */
export const me = {
  texts: () => import('./texts').then(({ meTexts, profileTexts }) => ({ me: meTexts, profile: profileTexts })),
} satisfies Pick<Feature, 'texts'>;
