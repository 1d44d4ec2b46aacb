import { useSyncExternalStore } from 'react';
import { isContactListDue } from '../../foundation/pendingDeviceTransfer';
import { onWindowEvent } from '../../foundation/windowEvents';

const subscribe = (onChange: () => void) => onWindowEvent('halvex:people:arrived', onChange);

/** True after signing in, until the gateway has sent the user's friends. Until then, an empty list does not mean that the user has none. */
export const useAreFriendsLoading = (): boolean => useSyncExternalStore(subscribe, isContactListDue);
