/*
 * Describes the transfer feature by functions that import its texts, sheet and settings row only
 * when called.
 */
import type { Feature } from '../../foundation/features';
import type { accountTexts } from './texts';

/**
 * Adds the sheet's name to the shared interface, so that `recoveryWords` is type-checked. The name
 * must match the key under `sheets` below.
 */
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

/** Moving an account to another device, and showing its recovery phrase. */
export const transfer = {
  texts: () => import('./texts').then(({ accountTexts }) => ({ account: accountTexts })),
  sheets: { recoveryWords: () => import('./RecoveryWordsSheet').then((module) => module.RecoveryWordsSheet) },
  meRows: () => import('./TransferSection').then(({ TransferSection }) => ({ account: { transfer: TransferSection } })),
} satisfies Feature;
