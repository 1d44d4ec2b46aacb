import type { AppState } from '../../foundation/app';
import type { QuorSyncPairingInfo } from './pairing';
import type { QuorSyncPhase, QuorSyncProgress, StatusText } from './QuorSyncSession';

export type QuorSyncState = {
  /** Whether this is the old device (sender) or the new one (receiver). `select`: the user has not chosen yet. */
  mode: 'select' | 'sender' | 'receiver';
  phase: QuorSyncPhase;
  pairingUri: string;
  pairingInfo: QuorSyncPairingInfo | null;
  progress: QuorSyncProgress;
  error: StatusText | null;
  /** The six digits that both devices show when they are connected. */
  code: string | null;
  /** The user has confirmed that the new device shows the same six digits. */
  isSending: boolean;
  /** The new device has stored the whole account. */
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

/**
 * Whether an account from another device is being stored on this one, or was just stored. The screens of the former account are gone by
 * then.
 */
export const isMovingIn = ({ quorSync, myIdentity }: AppState): boolean =>
  quorSync.restorationResult !== null || (quorSync.phase === 'restoring' && !myIdentity);

declare module '../../foundation/app' {
  interface AppState {
    quorSync: QuorSyncState;
  }
}
