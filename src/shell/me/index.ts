import type { Feature } from '../../foundation/features';
import type { meTexts, profileTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    me: typeof meTexts;
    profile: typeof profileTexts;
  }
}

/** The texts of the Me tab, which has the user's profile and the settings. The home screen loads them together with the tab. */
export const me = {
  texts: () => import('./texts').then(({ meTexts, profileTexts }) => ({ me: meTexts, profile: profileTexts })),
} satisfies Pick<Feature, 'texts'>;
