import { useCallback, useEffect, useRef } from 'react';
import { type AppState, useApp, useServices } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import { selectFriends } from '../../messaging/contacts/selectFriends';
import { useBriefly } from '../../ui';

const MIN_AUTOMATIC_FEED_SYNC_INTERVAL_MS = 8_000;
const FEED_SYNC_ANIMATION_MS = 1_200;

/** The DIDs of all friends as one text. Unlike the contact list, it does not change when a friend gets a new name. */
const friendsKey = (state: Readonly<AppState>) =>
  selectFriends(state)
    .map(({ did }) => normalizeDid(did))
    .sort()
    .join();

/**
 * Asks friends for their posts when the feed opens, when the list of friends or the connection changes, and when the user presses "Sync".
 */
export function useMomentsSync(): { isSyncing: boolean; sync(): void } {
  const t = useT();
  const { momentsActions, toast } = useServices();
  const friends = useApp(friendsKey);
  const isConnected = useApp((state) => state.gatewayStatus === 'ok');
  const [isSyncing, setSyncing] = useBriefly<object>(FEED_SYNC_ANIMATION_MS);
  const lastAt = useRef(Number.NEGATIVE_INFINITY);

  const request = useCallback(
    (isWanted: boolean) => {
      if (!isWanted && performance.now() - lastAt.current < MIN_AUTOMATIC_FEED_SYNC_INTERVAL_MS) return;
      // Without friends there is nobody to ask for posts, but a user who pressed "Sync" still sees the animation.
      if (!momentsActions.requestMomentsSync(isWanted) && !isWanted) return;
      lastAt.current = performance.now();
      setSyncing({});
    },
    [momentsActions, setSyncing],
  );
  useEffect(() => request(false), [request, friends, isConnected]);

  return {
    isSyncing: isSyncing !== null,
    sync: () => (isConnected ? request(true) : toast(t('moments.offline'))),
  };
}
