import type { Feature } from '../../foundation/features';
import { idleTransfer } from './quorSyncState';
import type { quorSyncTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    faceToFace: Record<never, never>;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    quorSync: typeof quorSyncTexts;
  }
}

/** The account moves straight from the old device to the new one. */
export const faceToFace = {
  state: () => ({ quorSync: idleTransfer }),
  texts: () => import('./texts').then(({ quorSyncTexts }) => ({ quorSync: quorSyncTexts })),
  sheets: { faceToFace: () => import('./QuorSyncTransferModal').then((module) => module.QuorSyncTransferModal) },
} satisfies Feature;
