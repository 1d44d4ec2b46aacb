/** Somebody new is shown around first, and whoever goes by the system's name for them is asked for one of their own. */
import { deviceSettings } from '../../device/deviceSettings';
import type { App } from '../../foundation/app';
import { closeSheet, openSheet } from '../../foundation/sheets';
import { needsProfileSetup } from '../../messaging/stored/profileStore';

export function greet({ store }: App): () => void {
  const { isWelcomed } = deviceSettings;
  if (!isWelcomed.get()) openSheet(store, 'onboarding', {});
  else if (needsProfileSetup(store.get().myIdentity?.nickname ?? '')) openSheet(store, 'profileSetup', {});
  // In another tab, too.
  return isWelcomed.subscribe((isDone) => {
    const sheet = store.get().openSheets.find(({ name }) => name === 'onboarding');
    if (isDone && sheet) closeSheet(store, sheet);
  });
}
