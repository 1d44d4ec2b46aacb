/** What the device tells a call: another network, an answer given on the phone's notification, the end of the page. */
import { KeepAliveBridge, type NotificationAction } from '../device/keepAliveBridge';
import { withSound } from '../device/sound';
import type { FromWorker } from '../device/workerMessages';
import type { App, AppState } from '../foundation/app';
import type { Did } from '../foundation/records';
import { watch } from '../foundation/watch';
import { findContact } from '../messaging/contactList';
import { isBlocked } from '../messaging/contacts/blocklist';
import type { NetworkState } from '../messaging/sending/networkWatchdog';
import { LAST_ROW_KEY } from './callRows';

/** With whom there is a call, if they are nobody whom the user would talk to any more. */
const selectLostPeer = ({ callUi, blockedPeers, contacts }: Readonly<AppState>): Did | null =>
  callUi && (isBlocked(blockedPeers, callUi.peerDid) || !findContact(contacts, callUi.peerDid)) ? callUi.peerDid : null;

const FIRST_TOUCHES = ['pointerdown', 'keydown', 'touchstart'];

export function carryCalls({ store, services }: App, phone = KeepAliveBridge): () => void {
  const { calls, networkWatchdog, stateSaver, threads } = services;
  const ending = new AbortController();
  const { signal } = ending;

  /** `isPending`: the phone names its last one again whenever the app comes to the front. */
  function take(action: NotificationAction, isPending = false) {
    const isDone = calls.takeNotificationAction(action, isPending);
    if (!isDone && action.action && action.callerDid) threads.openThread(action.callerDid);
  }
  calls.showLastRow();
  const onStored = ({ key, newValue }: StorageEvent) => key === LAST_ROW_KEY && newValue && calls.showLastRow();
  addEventListener('storage', onStored, { signal });

  const takePending = () => void phone.getPendingAction().then((action) => signal.aborted || take(action ?? {}, true));
  takePending();
  addEventListener('focus', takePending, { signal });

  globalThis.navigator?.serviceWorker?.addEventListener(
    'message',
    ({ data, ports }: MessageEvent<FromWorker | null>) => {
      if (data?.type === 'DECLINE_CALL') calls.rejectIncoming(data.chatWith);
      // The call may still be on its way here.
      if (data?.type === 'OPEN_CALL' && store.get().isCryptoLeader) ports[0]?.postMessage(true);
    },
    { signal },
  );

  const whenClosed = () => {
    void calls.leave();
    void stateSaver.save();
  };
  // Ahead of the one that stores what there is.
  addEventListener('pagehide', whenClosed, { signal, capture: true });

  // Browsers keep silent until the user has touched the page; a call may ring while nobody does.
  const wakeSound = () => void withSound(() => {});
  for (const touch of FIRST_TOUCHES) addEventListener(touch, wakeSound, { once: true, passive: true, signal });

  // Browsers also report each new guess at the speed of the line, which is no other network.
  let { type } = networkWatchdog.getState();
  const onNetworkChange = (now: NetworkState) => {
    if (now.isOnline && now.type !== type) calls.triggerNetworkHandover();
    type = now.type;
  };
  addEventListener('online', calls.triggerNetworkHandover, { signal });

  const undo = [
    phone.onNotificationAction((action) => take(action)),
    networkWatchdog.onNetworkChange(onNetworkChange),
    // Blocked or deleted in another tab: from then on nothing of theirs arrives, not even that they hang up.
    watch(store, selectLostPeer, (did) => did && void calls.leave(did)),
  ];
  return () => {
    ending.abort();
    for (const stop of undo) stop();
  };
}
