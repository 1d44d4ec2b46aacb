import { sameDid } from '../../foundation/did';
import type { Did, GroupId } from '../../foundation/records';
import type { CallMode } from '../../protocol/controls/localNotices';

export type MeetingParticipant = {
  readonly did: Did;
  readonly name: string;
  /** A new object whenever one of its tracks changes: elements and detectors go by the tracks. */
  readonly stream: MediaStream | null;
  readonly connectionState: RTCPeerConnectionState;
  /** Members who start at the same moment may choose differently. */
  readonly mode: CallMode;
};

/** The one meeting of this tab, as the screen shows it. */
export type MeetingUi = {
  readonly meetingId: string;
  /** Normalised, as everywhere here. */
  readonly groupId: GroupId;
  readonly groupName: string;
  readonly mode: CallMode;
  readonly isHost: boolean;
  /** Empty when a joiner knows none. */
  readonly hostDid: Did;
  readonly hostName: string;
  /** The user first. */
  readonly participants: readonly MeetingParticipant[];
  readonly muted: boolean;
  readonly camOff: boolean;
  readonly speakerOn: boolean;
  /** Own capture: the screen while it is shared. */
  readonly localStream: MediaStream | null;
  readonly startedAt: number;
  readonly isScreenSharing: boolean;
  /** Whoever shows their screen, the user included. */
  readonly screenSharingDid: Did | null;
};

/** A meeting that somebody has announced to a group. The user need not take part. */
export type MeetingBanner = {
  readonly meetingId: string;
  readonly groupId: GroupId;
  readonly groupName: string;
  readonly mode: CallMode;
  readonly hostDid: Did;
  readonly hostName: string;
  readonly participantCount: number;
  /** The others still list the user, whose page may have been loaded anew. */
  readonly countsMe?: boolean;
  readonly startedAt: number;
};

export type MeetingState = {
  meetingUi: MeetingUi | null;
  /** It goes on in a small window beside the chats. */
  meetingMinimized: boolean;
  /** The whiteboard waits out of sight, since the user was led elsewhere. */
  isBoardAside: boolean;
  /** The open whiteboard shows something that would be gone with it. */
  hasDrawing: boolean;
  /** The meetings that run, by normalised group id. */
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

/** There is nothing more to see of that screen. */
export const withoutScreenOf = ({ screenSharingDid }: MeetingUi, did: Did): Pick<MeetingUi, 'screenSharingDid'> => ({
  screenSharingDid: sameDid(screenSharingDid, did) ? null : screenSharingDid,
});
