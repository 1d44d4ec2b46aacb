import type { Did, GroupId } from '../../foundation/records';
import type { CallMode } from '../../protocol/controls/localNotices';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import type { MeetingBanner } from './meetingState';

/**
 * Meetings of a group: one at a time, in the tab that holds the connection. Elsewhere the user is told so. While one runs, it
 * carries what `services.whiteboardHub` sends for its group.
 */
export type Meetings = {
  startMeeting(groupId: GroupId, mode: CallMode): Promise<void>;
  joinMeeting(banner: Pick<MeetingBanner, 'meetingId' | 'groupId' | 'groupName' | 'mode'>): Promise<void>;
  /** For this user alone. */
  leaveMeeting(): void;
  endMeetingForEveryone(): void;
  toggleMute(): void;
  toggleCam(): void;
  toggleSpeaker(): void;
  toggleScreenShare(): Promise<void>;
  /** Returns at once. */
  takeSignal(signal: MeetingSignal, arrival: { senderDid: Did; fromMe: boolean; relayedAt: number }): void;
};

declare module '../../foundation/app' {
  interface Services {
    meetings: Meetings;
  }
}
