/*
 * Shows the overlay while the user has a meeting, and otherwise nothing.
 */
import { useApp } from '../../foundation/app';
import { GroupMeetingOverlay } from './GroupMeetingOverlay';

export function MeetingScreen() {
  const meeting = useApp((state) => state.meetingUi);
  return meeting && <GroupMeetingOverlay meeting={meeting} />;
}
