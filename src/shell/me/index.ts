import type { Feature } from '../../foundation/features';
import type { meTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    me: typeof meTexts;
  }
}

/** The Me tab: how others see the user, and how the app looks and keeps its secrets. */
export const me = {
  texts: () => import('./texts').then(({ meTexts }) => ({ me: meTexts })),
} satisfies Feature;
