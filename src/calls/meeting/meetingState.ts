import { sameDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import type { CallMode } from '../../protocol/controls/localNotices';

export type MeetingParticipant = {
  readonly did: Did;
  readonly name: string;
  /**
   * The participant's sound and video. When a track is added or removed, a new stream replaces this one, so that the screen shows the
   * change.
   */
  readonly stream: MediaStream | null;
  readonly connectionState: RTCPeerConnectionState;
  /** Whether this participant has joined by voice or by video. This may differ if several members started the meeting. */
  readonly mode: CallMode;
};

/** The meeting of this tab, as the screen shows it. A tab has at most one. */
export type MeetingUi = {
  readonly meetingId: string;
  /** The normalised DID of the group. */
  readonly groupId: GroupId;
  readonly groupName: string;
  readonly mode: CallMode;
  readonly isHost: boolean;
  readonly hostDid: Did;
  readonly hostName: string;
  /** All participants of the meeting, the user first. */
  readonly participants: readonly MeetingParticipant[];
  readonly muted: boolean;
  readonly camOff: boolean;
  readonly speakerOn: boolean;
  /** The user's own picture and sound. While they share their screen, the picture is the screen. */
  readonly localStream: MediaStream | null;
  readonly startedAt: number;
  readonly isScreenSharing: boolean;
  /** The participant who shares their screen, which may be the user. */
  readonly screenSharingDid: Did | null;
};

/** A meeting that a group member has announced. The user need not take part in it. */
export type MeetingBanner = {
  readonly meetingId: string;
  readonly groupId: GroupId;
  readonly groupName: string;
  readonly mode: CallMode;
  readonly hostDid: Did;
  readonly hostName: string;
  readonly participantCount: number;
  /** True if `participantCount` includes the user. After the user has reloaded the page, the other participants still count them. */
  readonly countsMe?: boolean;
  readonly startedAt: number;
};

export type MeetingState = {
  meetingUi: MeetingUi | null;
  /** True while the meeting is in its small window. */
  meetingMinimized: boolean;
  /** True while the open whiteboard is hidden, because the user went to another screen. */
  isBoardAside: boolean;
  /** True if the open whiteboard has strokes, which would be lost if it were closed. */
  hasDrawing: boolean;
  /** The running meetings, by normalised group DID. */
  activeBanners: Readonly<Record<GroupId, MeetingBanner>>;
};

declare module '../../foundation/app' {
  interface AppState extends MeetingState {}
}

export const emptyMeetingState: MeetingState = {
  meetingUi: null,
  meetingMinimized: false,
  isBoardAside: false,
  hasDrawing: false,
  activeBanners: {},
};

/**
 * Returns what changes in the meeting's state when `did` has stopped sharing their screen: if their screen was shown, no screen is shown
 * any more.
 */
export const withoutScreenOf = ({ screenSharingDid }: MeetingUi, did: Did): Pick<MeetingUi, 'screenSharingDid'> => ({
  screenSharingDid: sameDid(screenSharingDid, did) ? null : screenSharingDid,
});
