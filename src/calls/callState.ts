import type { Did } from '../foundation/records';
import type { CallMode } from '../protocol/controls/localNotices';
import type { CallSecurityMetrics } from './callSession';
import type { NetworkQuality } from './link/AdaptiveVideoController';

export type CallPhase = 'outgoing' | 'incoming' | 'connecting' | 'connected';

/** The call of this tab, as the screen shows it. A tab has at most one. */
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
  /** The user's own picture and sound. While they share their screen, the picture is the screen. */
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
  /** True while the call is in its small window. */
  callMinimized: boolean;
  /** True while another tab has a call or a meeting. */
  isCallElsewhere: boolean;
};

declare module '../foundation/app' {
  interface AppState extends CallsState {}
}

export const emptyCallsState: CallsState = { callUi: null, callMinimized: false, isCallElsewhere: false };
