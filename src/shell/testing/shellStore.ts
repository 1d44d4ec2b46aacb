import type { AppState, Store } from '../../foundation/app';
import { messagingStore } from '../../messaging/testing/fixtures';
import { emptyViewState } from '../state/viewState';

/** The whole state, for Ada, with nothing open. */
export const shellStore = (state: Partial<AppState> = {}): Store => messagingStore({ ...emptyViewState, ...state });
