import type { AppState, Store } from '../../foundation/app';
import { messagingStore } from '../../messaging/testing/fixtures';
import { emptyViewState } from '../state/viewState';

/** A store with the state of messages and screens, for the test user `ME`, with nothing open. */
export const shellStore = (state: Partial<AppState> = {}): Store => messagingStore({ ...emptyViewState, ...state });
