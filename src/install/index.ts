/*
 * Describes the feature through loaders that import its texts, background work and cards on
 * demand; the imports at the top are types only, so loading this object loads none of that code.
 */
import type { Feature } from '../foundation/features';
import type { pwaTexts, updateTexts } from './texts';

declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    pwa: typeof pwaTexts;
    update: typeof updateTexts;
  }
}

/** The feature that installs the app on the device and updates it. */
export const install = {
  texts: () => import('./texts').then(({ pwaTexts, updateTexts }) => ({ pwa: pwaTexts, update: updateTexts })),
  life: () =>
    import('./lookForUpdates').then(({ lookForUpdates }) => () => ({ start: () => [lookForUpdates()] })),
  cards: () => import('./InstallCards').then((module) => module.InstallCards),
} satisfies Feature;
