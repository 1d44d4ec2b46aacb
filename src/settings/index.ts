import type { Feature } from '../foundation/features';
import type { privateGatewayTexts, storageTexts } from './texts';

declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    storage: typeof storageTexts;
    privateGateway: typeof privateGatewayTexts;
  }
}

/** What the Me tab says of this device as a whole: the room it has, and its gateway. */
export const settings = {
  texts: () =>
    import('./texts').then(({ storageTexts, privateGatewayTexts }) => ({
      storage: storageTexts,
      privateGateway: privateGatewayTexts,
    })),
} satisfies Feature;
