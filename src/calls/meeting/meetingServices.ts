import type { GroupId } from '../../foundation/records';
import type { Arrival } from '../../messaging/arrival';
import type { CallMode } from '../../protocol/controls/localNotices';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import type { MeetingBanner } from './meetingState';

export type MeetingArrival = Pick<Arrival, 'senderDid' | 'threadDid' | 'fromMe' | 'relayedAt'>;

/**
 * Meetings of a group: one at a time, in the tab that holds the connection. Elsewhere the user is told so. While one runs, it
 * carries what `services.whiteboardHub` sends for its group.
 */
export type Meetings = {
  startMeeting(groupId: GroupId, mode: CallMode): Promise<void>;
  joinMeeting(banner: MeetingBanner): Promise<void>;
  /** Ends the meeting for this user alone. Resolves once the others have been told, if they can be. */
  leaveMeeting(): Promise<void>;
  endMeetingForEveryone(): void;
  toggleMute(): void;
  toggleCam(): void;
  toggleSpeaker(): void;
  toggleScreenShare(): Promise<void>;
  /** Returns at once. */
  takeSignal(signal: MeetingSignal, arrival: MeetingArrival): void;
  /** Follows who belongs to the group and who is blocked, for as long as an account is open. Returns the undo, which leaves. */
  start(): () => void;
  /** Tells the other tabs which meetings there are, for as long as this one has the connection. Returns the undo. */
  lead(): () => void;
};

declare module '../../foundation/app' {
  interface Services {
    meetings: Meetings;
  }
}
