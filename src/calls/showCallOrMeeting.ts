import type { Store } from '../foundation/app';
import { ensureSheetOpen } from '../foundation/sheets';

const APP_STATE_FIELDS_OF_CALL_AND_MEETING = {
  call: ['callUi', 'callMinimized'],
  meeting: ['meetingUi', 'meetingMinimized'],
} as const;

/** Shows the running call or meeting on the full screen. Returns false if there is none. */
export function showCallOrMeeting(store: Store, name: keyof typeof APP_STATE_FIELDS_OF_CALL_AND_MEETING): boolean {
  const [ui, isSmall] = APP_STATE_FIELDS_OF_CALL_AND_MEETING[name];
  if (!store.get()[ui]) return false;
  ensureSheetOpen(store, name, {});
  store.set(isSmall, false);
  return true;
}
