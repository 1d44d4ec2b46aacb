import type { Feature } from '../../../foundation/features';
import type { nearfieldTexts } from './texts';

declare module '../../../foundation/sheets' {
  interface Sheets {
    nearfield: object;
  }
}
declare module '../../../foundation/texts/catalogs' {
  interface FeatureTexts {
    nearfield: typeof nearfieldTexts;
  }
}

/** A demonstration of how to add a person who stands next to the user. */
export const nearfield = {
  texts: () => import('./texts').then(({ nearfieldTexts }) => ({ nearfield: nearfieldTexts })),
  sheets: { nearfield: () => import('./NearfieldPairSheet').then((module) => module.NearfieldPairSheet) },
} satisfies Feature;
