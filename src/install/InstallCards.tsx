import { useSyncExternalStore } from 'react';
import { useApp } from '../foundation/app';
import { HomeBanners } from './HomeBanners';
import { UpdatePrompt } from './UpdatePrompt';
import { versionCheck } from './versionCheck';

/** One at a time, and nothing but an update beside an open conversation. */
export function InstallCards({ isInThread }: { isInThread: boolean }) {
  const update = useSyncExternalStore(versionCheck.subscribe, versionCheck.getUpdate);
  // Whoever has nobody to write to needs the room for the code that they show to a friend.
  const hasCompany = useApp(({ contacts }) => contacts.some(({ isAi }) => !isAi));
  if (update) return <UpdatePrompt record={update} />;
  return isInThread || !hasCompany ? null : <HomeBanners />;
}
