/** Notifies the user once when a meeting has begun in one of their groups, while the app is open. */
import type { Services } from '../../foundation/app';
import type { GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { isBlocked } from '../../messaging/contacts/blocklist';
import type { MeetingRoom } from './meetingRoom';
import type { MeetingBanner } from './meetingState';

/** The user is not told about meetings that began longer ago than this. */
const MAX_MEETING_AGE_TO_NOTIFY_USER_MS = 60_000;
/** The app waits this long before it tells the user about a new meeting, because a meeting that ends immediately is not worth a notice. */
const DELAY_BEFORE_NOTIFYING_USER_OF_MEETING_MS = 1_000;

type Deps = Pick<MeetingRoom, 'store' | 'now' | 'banners'> & {
  services: { incoming: Pick<Services['incoming'], 'met'> };
};

/** Returns a function that notifies the user of a new meeting in one of their groups. */
export function createTellOfMeetings({ store, services, now, banners }: Deps) {
  const waiting = new Set<GroupId>();

  function tell({ groupId, groupName, mode, hostName, hostDid }: MeetingBanner) {
    if (isBlocked(store.get().blockedPeers, hostDid)) return;
    const kind = translate(mode === 'video' ? 'call.kindVideo' : 'call.kindAudio');
    const text = `${groupName}: ${translate('meeting.ongoingBanner', { host: hostName, mode: kind })}`;
    services.incoming.met(
      groupId,
      text,
      translate(mode === 'video' ? 'meeting.videoMeetingTitle' : 'meeting.audioCallTitle'),
    );
  }

  return ({ groupId, startedAt }: MeetingBanner): void => {
    if (now() - startedAt >= MAX_MEETING_AGE_TO_NOTIFY_USER_MS || waiting.has(groupId)) return;
    waiting.add(groupId);
    setTimeout(() => {
      waiting.delete(groupId);
      // Read the meeting's banner only after the delay, because the meeting may be over by then.
      const banner = banners.get(groupId);
      if (banner) tell(banner);
    }, DELAY_BEFORE_NOTIFYING_USER_OF_MEETING_MS);
  };
}
