import type { Store } from '../foundation/app';
import { ensureSheetOpen } from '../foundation/sheets';

const CALL_AND_MEETING_STATE_FIELDS = {
  call: ['callUi', 'callMinimized'],
  meeting: ['meetingUi', 'meetingMinimized'],
} as const;

/** Shows the running call or meeting on the full screen. Returns false if there is none. */
export function showCallOrMeeting(store: Store, name: keyof typeof CALL_AND_MEETING_STATE_FIELDS): boolean {
  const [ui, isSmall] = CALL_AND_MEETING_STATE_FIELDS[name];
  if (!store.get()[ui]) return false;
  ensureSheetOpen(store, name, {});
  store.set(isSmall, false);
  return true;
}
