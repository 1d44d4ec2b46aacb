import type { GroupId } from '../../foundation/records';
import type { Arrival } from '../../messaging/arrival';
import type { CallMode } from '../../protocol/controls/localNotices';
import type { MeetingSignal } from '../../protocol/controls/meetingSignal';
import type { MeetingBanner } from './meetingState';

export type MeetingArrival = Pick<Arrival, 'senderDid' | 'threadDid' | 'fromMe' | 'relayedAt'>;

/**
 * Group meetings. The user can be in one at a time, in the leading tab. While a meeting runs, it also carries the strokes of its group's
 * whiteboard.
 */
export type Meetings = {
  startMeeting(groupId: GroupId, mode: CallMode): Promise<void>;
  joinMeeting(banner: MeetingBanner): Promise<void>;
  /** Leaves the meeting, which goes on for the other participants. Resolves when they have been told, or after a timeout. */
  leaveMeeting(): Promise<void>;
  endMeetingForEveryone(): void;
  toggleMute(): void;
  toggleCam(): void;
  toggleSpeaker(): void;
  toggleScreenShare(): Promise<void>;
  /** Handles a signal about a meeting. Returns without waiting for its effect. */
  takeSignal(signal: MeetingSignal, arrival: MeetingArrival): void;
  /**
   * As long as an account is open, removes participants from the meeting if they are removed from the group or blocked. Returns the
   * function that stops this and leaves the meeting.
   */
  start(): () => void;
  /** Tells the other tabs about running meetings while this tab leads. Returns the function that stops this. */
  lead(): () => void;
};

declare module '../../foundation/app' {
  interface Services {
    meetings: Meetings;
  }
}
