import type { Feature } from '../foundation/features';
import type { Did } from '../foundation/records';
import { SafetyMenuEntry } from './SafetyMenuEntry';
import type { safetyTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    safety: { did: Did };
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    safety: typeof safetyTexts;
  }
}

/** Two people make sure that nobody stands between them. */
export const safety = {
  texts: () => import('./texts').then(({ safetyTexts }) => ({ safety: safetyTexts })),
  sheets: { safety: () => import('./SafetyNumberSheet').then((module) => module.SafetyNumberSheet) },
  chatMenu: () => ({ safety: SafetyMenuEntry }),
} satisfies Feature;
