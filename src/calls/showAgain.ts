import type { Store } from '../foundation/app';
import { keepOpen } from '../foundation/sheets';

const WINDOWS = {
  call: ['callUi', 'callMinimized'],
  meeting: ['meetingUi', 'meetingMinimized'],
} as const;

/** Brings it before the user in full size, whatever has become of its window. False when there is none. */
export function showAgain(store: Store, name: keyof typeof WINDOWS): boolean {
  const [ui, isSmall] = WINDOWS[name];
  if (!store.get()[ui]) return false;
  keepOpen(store, name, {});
  store.set(isSmall, false);
  return true;
}
