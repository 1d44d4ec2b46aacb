/*
 * Hands the signal handlers the running meeting and the ways to change it. The meeting is always
 * passed explicitly, so code that has waited still names the one it meant, not a successor.
 */
import type { Store } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import type { Meeting } from './meeting';
import type { MeetingBanners } from './meetingBanners';
import type { MeetingUi } from './meetingState';

/** Functions of `createMeetings` that are also used by `meetingSignals` and `watchMeetings`. */
export type MeetingRoom = {
  store: Store;
  now(): number;
  banners: MeetingBanners;
  current(): Meeting | null;
  change(meeting: Meeting, next: (ui: MeetingUi) => Partial<MeetingUi>): void;
  tearDown(meeting: Meeting): void;
  announce(meeting: Meeting): void;
  removeParticipant(meeting: Meeting, did: Did): void;
};
