import { useSyncExternalStore } from 'react';
import { arePeopleDue } from '../../foundation/pendingDeviceTransfer';
import { onWindowEvent } from '../../foundation/windowEvents';

const subscribe = (onChange: () => void) => onWindowEvent('halvex:people:arrived', onChange);

/** After signing in, until the gateway has sent the user's friends: an empty list says nothing yet. */
export const useArePeopleDue = (): boolean => useSyncExternalStore(subscribe, arePeopleDue);
