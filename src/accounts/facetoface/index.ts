import type { Feature } from '../../foundation/features';
import { idleTransfer } from './quorSyncState';
import type { quorSyncTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    /**
     * `scanned`: the old device's QR code, if the user has already scanned it on another screen. `isNewDevice`: the account moves to this
     * device.
     */
    faceToFace: { scanned?: string; isNewDevice?: true };
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    quorSync: typeof quorSyncTexts;
  }
}

/** Moves an account directly from the old device to the new one. */
export const faceToFace = {
  state: () => ({ quorSync: idleTransfer }),
  texts: () => import('./texts').then(({ quorSyncTexts }) => ({ quorSync: quorSyncTexts })),
  life: () => import('./leaving').then(({ createLeavingLife }) => createLeavingLife),
  cards: () => import('./MovedAway').then(({ MovedAway }) => MovedAway),
  sheets: { faceToFace: () => import('./QuorSyncTransferModal').then((module) => module.QuorSyncTransferModal) },
} satisfies Feature;
