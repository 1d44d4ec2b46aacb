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
  /**
   * The estimated number of listeners. They cannot be counted, because this version of the app does not connect the devices in a live
   * broadcast.
   */
  audienceCount: number;
  /** True if this device sends no sound to the live broadcast. Always true for listeners. */
  isMuted: boolean;
  isScreenSharing: boolean;
  localStream: MediaStream | null;
  /** When this device started or joined the live broadcast. */
  startedAt: number;
};

declare module '../../foundation/app' {
  interface AppState {
    /** The live broadcast in which the user speaks or listens, or null. */
    liveRoom: LiveRoomState | null;
  }
}
