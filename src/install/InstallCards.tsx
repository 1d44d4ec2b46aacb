import { useSyncExternalStore } from 'react';
import { HomeBanners } from './HomeBanners';
import { UpdatePrompt } from './UpdatePrompt';
import { versionCheck } from './versionCheck';

/** One at a time, and nothing but an update beside an open conversation. */
export function InstallCards({ isInThread }: { isInThread: boolean }) {
  const update = useSyncExternalStore(versionCheck.subscribe, versionCheck.getUpdate);
  if (update) return <UpdatePrompt record={update} />;
  return isInThread ? null : <HomeBanners />;
}
