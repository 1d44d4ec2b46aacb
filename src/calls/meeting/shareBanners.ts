/**
 * Only the leading tab receives the signals of meetings. It tells the other tabs, so that each of them knows the running meetings when it
 * takes the lead.
 */
import { createTabChannel } from '../../device/tabChannel';
import type { Store } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import type { MeetingBanners } from './meetingBanners';

const MEETING_TAB_CHANNEL = 'halvex-meetings-v1';
const TAB_MESSAGE_ASKING_FOR_MEETING_BANNERS = 'ask';

/**
 * Runs in every tab. Takes over the list of running meetings from the leading tab, because only that tab receives signals about meetings.
 */
export function receiveBanners(store: Store, banners: MeetingBanners): () => void {
  const tabs = createTabChannel<string>(MEETING_TAB_CHANNEL);
  const leave = tabs.join((told) => {
    if (told !== TAB_MESSAGE_ASKING_FOR_MEETING_BANNERS && !store.get().isCryptoLeader) banners.take(told);
  });
  const stop = watch(
    store,
    (state) => state.isCryptoLeader,
    (leads) => leads || tabs.post(TAB_MESSAGE_ASKING_FOR_MEETING_BANNERS),
  );
  return () => {
    stop();
    leave();
  };
}

/** Runs in the leading tab, and sends the list of running meetings to the other tabs. */
export function sendBanners(store: Store, banners: MeetingBanners): () => void {
  const tabs = createTabChannel<string>(MEETING_TAB_CHANNEL);
  const tell = () => tabs.post(banners.write());
  const leave = tabs.join((told) => told === TAB_MESSAGE_ASKING_FOR_MEETING_BANNERS && tell());
  const stop = watch(store, (state) => state.activeBanners, tell);
  return () => {
    stop();
    leave();
  };
}
