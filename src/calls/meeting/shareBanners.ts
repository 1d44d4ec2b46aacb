/**
 * Only the tab that has the connection hears of meetings. The others learn of them from it, so that whichever goes on after it
 * knows what it knew.
 */
import type { Store } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import type { MeetingBanners } from './meetingBanners';

const CHANNEL_NAME = 'halvex-meetings-v1';
const ASK = 'ask';

/** For every tab. */
export function hearOfBanners(store: Store, banners: MeetingBanners): () => void {
  const channel = new BroadcastChannel(CHANNEL_NAME);
  channel.onmessage = ({ data }: MessageEvent<string>) => {
    if (data !== ASK && !store.get().isCryptoLeader) banners.take(data);
  };
  const stop = watch(
    store,
    (state) => state.isCryptoLeader,
    (leads) => leads || channel.postMessage(ASK),
  );
  return () => {
    stop();
    channel.close();
  };
}

/** For the one that has the connection. */
export function tellOfBanners(store: Store, banners: MeetingBanners): () => void {
  const channel = new BroadcastChannel(CHANNEL_NAME);
  const tell = () => channel.postMessage(banners.write());
  channel.onmessage = ({ data }: MessageEvent<string>) => data === ASK && tell();
  const stop = watch(store, (state) => state.activeBanners, tell);
  return () => {
    stop();
    channel.close();
  };
}
