import { formatCallDuration } from '../../messaging/wording/callLogText';
import { useNow } from '../../ui/useNow';

/** The duration of the meeting. A component of its own, so that only this text is drawn again each second. */
export const MeetingTime = ({ since }: { since: number }) => formatCallDuration(Math.max(0, useNow('second') - since));
