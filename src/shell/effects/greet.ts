/** Somebody new is shown around first, and whoever goes by the system's name for them is asked for one of their own. */
import { deviceSettings } from '../../device/deviceSettings';
import type { App, AppState } from '../../foundation/app';
import { closeSheet, openSheet, type SheetName } from '../../foundation/sheets';
import { needsProfileSetup } from '../../messaging/stored/profileStore';
import { watch } from './watch';

const greeting = ({ openSheets }: Readonly<AppState>) => openSheets.find(({ name }) => name === 'onboarding');

export const isGreeting = (state: Readonly<AppState>): boolean => greeting(state) !== undefined;
/** They open by themselves, and wait until then. */
export const PATIENT_SHEETS: ReadonlySet<SheetName> = new Set(['friendRequests', 'pushOffer', 'backupNudge']);

const hasWritten = ({ conversations }: Readonly<AppState>) =>
  Object.values(conversations).some((messages) => messages.some(({ isSelf, isSystem }) => isSelf && !isSystem));

export function greet({ store }: App): () => void {
  const { isWelcomed } = deviceSettings;
  const undo = [
    watch(
      store,
      (state) => state.myIdentity?.did,
      (did) => {
        if (!did) return;
        // They were here before there were any cards.
        if (!isWelcomed.get() && hasWritten(store.get())) isWelcomed.set(true);
        if (!isWelcomed.get()) openSheet(store, 'onboarding', {});
        else if (needsProfileSetup(store.get().myIdentity?.nickname ?? '')) openSheet(store, 'profileSetup', {});
      },
    ),
    // In another tab, too.
    isWelcomed.subscribe((isDone) => {
      const sheet = greeting(store.get());
      if (isDone && sheet) closeSheet(store, sheet);
    }),
  ];
  return () => {
    for (const stop of undo) stop();
  };
}
