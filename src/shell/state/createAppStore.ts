/** The state at the start, before anything is loaded, with what can be read from the device synchronously. */
import { type AppState, createStore, type Store } from '../../foundation/app';
import { emptyMessagingState } from '../../messaging/state';
import { ProfileStore } from '../../messaging/stored/profileStore';
import { isAppUnlocked } from '../../vault/appLock';
import { addState } from '../features';
import { emptyViewState } from './viewState';

export function createAppStore(): Store {
  const profile = ProfileStore.load();
  const state: AppState = {
    ...emptyMessagingState,
    ...emptyViewState,
    ...addState(),
    openSheets: [],
    myAvatar: profile.avatarEmoji,
    myAvatarPhoto: profile.avatarRef ?? null,
    appLocked: !isAppUnlocked(),
  };
  return createStore(state);
}
