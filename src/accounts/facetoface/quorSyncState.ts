import type { AppState } from '../../foundation/app';
import type { QuorSyncPairingInfo } from './pairing';
import type { QuorSyncPhase, QuorSyncProgress, StatusText } from './QuorSyncSession';

export type QuorSyncState = {
  /** Which of the two devices this one is, once the user has said so. */
  mode: 'select' | 'sender' | 'receiver';
  phase: QuorSyncPhase;
  pairingUri: string;
  pairingInfo: QuorSyncPairingInfo | null;
  progress: QuorSyncProgress;
  error: StatusText | null;
  /** Both devices show it once they are connected. */
  code: string | null;
  /** The user has seen it on the new device. */
  isSending: boolean;
  /** The new device has everything. */
  isStored: boolean;
  restorationResult: { contacts: number; messages: number; groups: number; quorId: string } | null;
};

export const idleTransfer: QuorSyncState = {
  mode: 'select',
  phase: 'idle',
  pairingUri: '',
  pairingInfo: null,
  progress: {
    phase: 'idle',
    transferredBytes: 0,
    totalBytes: 0,
    percent: 0,
    speedKbps: 0,
    currentChunk: 0,
    totalChunks: 0,
    statusText: { key: 'quorSync.ready' },
  },
  error: null,
  code: null,
  isSending: false,
  isStored: false,
  restorationResult: null,
};

/** The account that was here is gone, and all screens with it, or the one that arrived is complete. */
export const isMovingIn = ({ quorSync, myIdentity }: AppState): boolean =>
  quorSync.restorationResult !== null || (quorSync.phase === 'restoring' && !myIdentity);

declare module '../../foundation/app' {
  interface AppState {
    quorSync: QuorSyncState;
  }
}
