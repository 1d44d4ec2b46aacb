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

/** Comparing safety numbers, by which two people check that nobody intercepts their messages. */
export const safety = {
  texts: () => import('./texts').then(({ safetyTexts }) => ({ safety: safetyTexts })),
  sheets: { safety: () => import('./SafetyNumberSheet').then((module) => module.SafetyNumberSheet) },
  chatMenu: () => ({ safety: SafetyMenuEntry }),
} satisfies Feature;
