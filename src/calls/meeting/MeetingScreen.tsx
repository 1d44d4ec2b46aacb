import { useApp } from '../../foundation/app';
import { GroupMeetingOverlay } from './GroupMeetingOverlay';

/** There as long as the meeting. */
export function MeetingScreen() {
  const meeting = useApp((state) => state.meetingUi);
  return meeting && <GroupMeetingOverlay meeting={meeting} />;
}
