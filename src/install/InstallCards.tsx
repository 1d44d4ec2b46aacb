import { useSyncExternalStore } from 'react';
import { useApp } from '../foundation/app';
import { HomeBanners } from './HomeBanners';
import { UpdatePrompt } from './UpdatePrompt';
import { versionCheck } from './versionCheck';

/** Shows a card about an update, or one about installing the app. An open conversation shows only the card about an update. */
export function InstallCards({ isInThread }: { isInThread: boolean }) {
  const update = useSyncExternalStore(versionCheck.subscribe, versionCheck.getUpdate);
  // A user without contacts sees no card about installing the app, because the QR code that they show to a friend needs the space on the
  // screen.
  const hasCompany = useApp(({ contacts }) => contacts.some(({ isAi }) => !isAi));
  if (update) return <UpdatePrompt record={update} />;
  return isInThread || !hasCompany ? null : <HomeBanners />;
}
