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
  /** The estimated number of listeners. It is not counted, because the devices in a room do not know each other yet. */
  audienceCount: number;
  /** True if the host's microphone is muted. Always true for listeners. */
  isMuted: boolean;
  isScreenSharing: boolean;
  localStream: MediaStream | null;
  /** When this device entered the live room. */
  startedAt: number;
};

declare module '../../foundation/app' {
  interface AppState {
    /** The live room in which the user takes part, or null. */
    liveRoom: LiveRoomState | null;
  }
}
