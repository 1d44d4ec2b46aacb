import { useSyncExternalStore } from 'react';

/**
 * If the window is at least 1,000 px wide, the list of chats stays beside the open conversation. In `em`, because larger letters need a
 * wider window.
 */
const TWO_COLUMN_LAYOUT_MEDIA_QUERY = '(min-width: 62.5em)';

function subscribe(onChange: () => void) {
  const query = matchMedia(TWO_COLUMN_LAYOUT_MEDIA_QUERY);
  query.addEventListener('change', onChange);
  return () => query.removeEventListener('change', onChange);
}

/** Whether the window has room for two columns. */
export const useIsWide = (): boolean =>
  useSyncExternalStore(subscribe, () => matchMedia(TWO_COLUMN_LAYOUT_MEDIA_QUERY).matches);
