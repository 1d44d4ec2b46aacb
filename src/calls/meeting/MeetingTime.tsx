import { formatCallDuration } from '../../messaging/wording/callLogText';
import { useNow } from '../../ui/useNow';

/** Draws itself alone each second. */
export const MeetingTime = ({ since }: { since: number }) => formatCallDuration(Math.max(0, useNow('second') - since));
