import { useCallback, useEffect, useRef } from 'react';
import { type AppState, useApp, useServices } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import { selectFriends } from '../../messaging/contacts/selectFriends';
import { useBriefly } from '../../ui';

const SYNC_EVERY_MS = 8_000;
const MARK_MS = 1_200;

/** The list of contacts is another one at every new name. */
const friendsKey = (state: Readonly<AppState>) =>
  selectFriends(state)
    .map(({ did }) => normalizeDid(did))
    .sort()
    .join();

/** Asks friends for their posts when the feed opens, whenever there are other friends or a new connection, and when the user wants it. */
export function useMomentsSync(): { isSyncing: boolean; sync(): void } {
  const t = useT();
  const { momentsActions, toast } = useServices();
  const friends = useApp(friendsKey);
  const isConnected = useApp((state) => state.gatewayStatus === 'ok');
  const [isSyncing, setSyncing] = useBriefly<object>(MARK_MS);
  const lastAt = useRef(Number.NEGATIVE_INFINITY);

  const request = useCallback(
    (isWanted: boolean) => {
      if (!isWanted && performance.now() - lastAt.current < SYNC_EVERY_MS) return;
      // Without friends there is nobody to ask, and whoever wanted it sees that it was done.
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
