/** The state as it is before anything was loaded, with what the device can tell at once. */
import { type AppState, createStore, type Store } from '../../foundation/app';
import { loadPresenceMode } from '../../foundation/presence';
import { loadBlocklist } from '../../messaging/contacts/blocklist';
import { loadFriendRequests } from '../../messaging/contacts/friendRequests';
import { emptyMessagingState } from '../../messaging/state';
import { ProfileStore } from '../../messaging/stored/profileStore';
import { isAppLockEnabled, isAppUnlocked } from '../../vault/appLock';
import { emptyViewState } from './viewState';

export function createAppStore(): Store {
  const profile = ProfileStore.load();
  const appLockOn = isAppLockEnabled();
  const state: AppState = {
    ...emptyMessagingState,
    ...emptyViewState,
    openSheets: [],
    myAvatar: profile.avatarEmoji,
    myAvatarPhoto: profile.avatarRef ?? null,
    presenceMode: loadPresenceMode(),
    friendReqs: loadFriendRequests(),
    blockedPeers: loadBlocklist(),
    appLockOn,
    appLocked: appLockOn && !isAppUnlocked(),
  };
  return createStore(state);
}
