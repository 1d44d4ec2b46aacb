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

/** Adding someone who stands next to the user, as it will be one day. */
export const nearfield = {
  texts: () => import('./texts').then(({ nearfieldTexts }) => ({ nearfield: nearfieldTexts })),
  sheets: { nearfield: () => import('./NearfieldPairSheet').then((module) => module.NearfieldPairSheet) },
} satisfies Feature;
