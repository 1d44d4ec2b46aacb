import type { Feature } from '../../foundation/features';
import type { accountTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    recoveryWords: Record<never, never>;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    account: typeof accountTexts;
  }
}

/** The account moves to another device, with all that hangs on it. */
export const transfer = {
  texts: () => import('./texts').then(({ accountTexts }) => ({ account: accountTexts })),
  sheets: { recoveryWords: () => import('./RecoveryWordsSheet').then((module) => module.RecoveryWordsSheet) },
  meRows: () => import('./TransferSection').then(({ TransferSection }) => ({ account: { transfer: TransferSection } })),
} satisfies Feature;
