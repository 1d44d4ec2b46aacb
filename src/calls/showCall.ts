import type { Store } from '../foundation/app';
import { keepOpen } from '../foundation/sheets';

/** Brings the call that there is before the user, in full size and whatever has become of its window. False without one. */
export function showCall(store: Store, which: 'call' | 'meeting' | 'any' = 'any'): boolean {
  const { callUi, meetingUi } = store.get();
  if (callUi && which !== 'meeting') {
    keepOpen(store, 'call', {});
    store.set('callMinimized', false);
    return true;
  }
  if (!meetingUi || which === 'call') return false;
  keepOpen(store, 'meeting', {});
  store.set('meetingMinimized', false);
  return true;
}
