/**
 * Only the tab that has the connection hears of meetings. The others learn of them from it, so that whichever goes on after it
 * knows what it knew.
 */
import { createTabChannel } from '../../device/tabChannel';
import type { Store } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import type { MeetingBanners } from './meetingBanners';

const CHANNEL_NAME = 'halvex-meetings-v1';
const ASK = 'ask';

/** Every tab hears of meetings like this. */
export function hearOfBanners(store: Store, banners: MeetingBanners): () => void {
  const tabs = createTabChannel<string>(CHANNEL_NAME);
  const leave = tabs.join((told) => {
    if (told !== ASK && !store.get().isCryptoLeader) banners.take(told);
  });
  const stop = watch(
    store,
    (state) => state.isCryptoLeader,
    (leads) => leads || tabs.post(ASK),
  );
  return () => {
    stop();
    leave();
  };
}

/** The tab that has the connection tells the others. */
export function tellOfBanners(store: Store, banners: MeetingBanners): () => void {
  const tabs = createTabChannel<string>(CHANNEL_NAME);
  const tell = () => tabs.post(banners.write());
  const leave = tabs.join((told) => told === ASK && tell());
  const stop = watch(store, (state) => state.activeBanners, tell);
  return () => {
    stop();
    leave();
  };
}
