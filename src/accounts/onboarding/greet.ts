/** Opens the introduction for a new user. Later, asks for a nickname if the user still has the default one. */
import { deviceSettings } from '../../device/deviceSettings';
import type { App } from '../../foundation/app';
import { closeSheet, openSheet } from '../../foundation/sheets';
import { needsProfileSetup } from '../../messaging/stored/profileStore';

export function greet({ store }: App): () => void {
  const { isWelcomed } = deviceSettings;
  if (!isWelcomed.get()) openSheet(store, 'onboarding', {});
  else if (needsProfileSetup(store.get().myIdentity?.nickname ?? '')) openSheet(store, 'profileSetup', {});
  // If the introduction is finished in another tab, close it here as well.
  return isWelcomed.subscribe((isDone) => {
    const sheet = store.get().openSheets.find(({ name }) => name === 'onboarding');
    if (isDone && sheet) closeSheet(store, sheet);
  });
}
