import { useSyncExternalStore } from 'react';
import { isContactListDue } from '../../foundation/pendingDeviceTransfer';
import { onWindowEvent } from '../../foundation/windowEvents';

const subscribe = (onChange: () => void) => onWindowEvent('halvex:people:arrived', onChange);

/** True after signing in, until the gateway has sent the user's friends. An empty list means nothing before that. */
export const useAreFriendsLoading = (): boolean => useSyncExternalStore(subscribe, isContactListDue);
