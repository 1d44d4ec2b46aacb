import type { Did } from '../foundation/records';
import type { CallMode } from '../protocol/controls/localNotices';
import type { CallSecurityMetrics } from './callSession';
import type { NetworkQuality } from './link/AdaptiveVideoController';

export type CallPhase = 'outgoing' | 'incoming' | 'connecting' | 'connected';

/** The one call of this tab, as the screen shows it. */
export type CallUiState = {
  readonly peerDid: Did;
  readonly peerName: string;
  readonly callId: string;
  readonly mode: CallMode;
  readonly role: 'caller' | 'callee';
  readonly phase: CallPhase;
  readonly muted: boolean;
  readonly camOff: boolean;
  readonly speakerOn: boolean;
  /** Own capture: the screen while it is shared. */
  readonly localStream: MediaStream | null;
  readonly remoteStream: MediaStream | null;
  readonly connectedAt: number | null;
  readonly note?: string;
  readonly securityMetrics?: CallSecurityMetrics;
  readonly networkQuality?: NetworkQuality;
  readonly isScreenSharing?: boolean;
};

export type CallsState = {
  callUi: CallUiState | null;
  /** The call goes on in a small window. */
  callMinimized: boolean;
  /** Another tab has a call or a meeting. */
  isCallElsewhere: boolean;
};

declare module '../foundation/app' {
  interface AppState extends CallsState {}
}

export const emptyCallsState: CallsState = { callUi: null, callMinimized: false, isCallElsewhere: false };
