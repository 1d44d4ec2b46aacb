import type { Did, GroupId } from '../../foundation/records';

export type LiveRoomState = {
  roomId: string;
  groupId: GroupId;
  groupName: string;
  title: string;
  hostDid: Did;
  hostName: string;
  isHost: boolean;
  isActive: true;
  mode: 'audio' | 'screen';
  /** An estimate of this device. */
  audienceCount: number;
  /** The host's microphone. Listeners have none. */
  isMuted: boolean;
  isScreenSharing: boolean;
  localStream: MediaStream | null;
  /** When this device came in. */
  startedAt: number;
};

declare module '../../foundation/app' {
  interface AppState {
    /** Null while this device takes part in none. */
    liveRoom: LiveRoomState | null;
  }
}
