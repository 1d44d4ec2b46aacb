/** Whoever has the app open, and another chat or none, hears once that their group meets. */
import type { Services } from '../../foundation/app';
import type { GroupId } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { isBlocked } from '../../messaging/contacts/blocklist';
import type { MeetingRoom } from './meetingRoom';
import type { MeetingBanner } from './meetingState';

/** Nobody is told late of a meeting that has begun long ago. */
const NEWS_MS = 60_000;
/** A meeting that ends at once is not worth a notice. */
const SETTLED_MS = 1_000;

type Deps = Pick<MeetingRoom, 'store' | 'now' | 'banners'> & {
  services: { incoming: Pick<Services['incoming'], 'met'> };
};

/** To be called when a group shows another meeting than before. */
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
    if (now() - startedAt >= NEWS_MS || waiting.has(groupId)) return;
    waiting.add(groupId);
    setTimeout(() => {
      waiting.delete(groupId);
      // It may be over, or its user gone.
      const banner = banners.get(groupId);
      if (banner) tell(banner);
    }, SETTLED_MS);
  };
}
