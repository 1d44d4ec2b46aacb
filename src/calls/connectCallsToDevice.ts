/** Passes events of the device to the call: a change of network, an answer on the phone's notification, the closing of the page. */
import { KeepAliveBridge, type NotificationAction } from '../device/keepAliveBridge';
import { withSound } from '../device/sound';
import type { FromWorker } from '../device/workerMessages';
import type { App, AppState } from '../foundation/app';
import type { Did } from '../foundation/records';
import { watch } from '../foundation/watch';
import { findContact } from '../messaging/contactList';
import { isBlocked } from '../messaging/contacts/blocklist';
import type { NetworkState } from '../messaging/sending/networkWatchdog';
import { LAST_CALL_MESSAGE_KEY } from './callMessages';

/** The DID of the other person in the current call if the user has blocked or deleted them, so that the call ends. Otherwise null. */
const selectRemovedPeer = ({ callUi, blockedPeers, contacts }: Readonly<AppState>): Did | null =>
  callUi && (isBlocked(blockedPeers, callUi.peerDid) || !findContact(contacts, callUi.peerDid)) ? callUi.peerDid : null;

const USER_INPUT_EVENTS_THAT_ALLOW_SOUND = ['pointerdown', 'keydown', 'touchstart'];

export function connectCallsToDevice({ store, services }: App, phone = KeepAliveBridge): () => void {
  const { calls, networkWatchdog, stateSaver, threads } = services;
  const ending = new AbortController();
  const { signal } = ending;

  /**
   * `isPending`: the user tapped a button on the notification earlier. The phone reports the last tap each time the app comes to the front.
   */
  function handleAction(action: NotificationAction, isPending = false) {
    const isDone = calls.takeNotificationAction(action, isPending);
    if (!isDone && action.action && action.callerDid) threads.openThread(action.callerDid);
  }
  calls.showLastCallMessage();
  const onStored = ({ key, newValue }: StorageEvent) =>
    key === LAST_CALL_MESSAGE_KEY && newValue && calls.showLastCallMessage();
  addEventListener('storage', onStored, { signal });

  const handlePendingAction = () =>
    void phone.getPendingAction().then((action) => signal.aborted || handleAction(action ?? {}, true));
  handlePendingAction();
  addEventListener('focus', handlePendingAction, { signal });

  globalThis.navigator?.serviceWorker?.addEventListener(
    'message',
    ({ data, ports }: MessageEvent<FromWorker | null>) => {
      if (data?.type === 'DECLINE_CALL') calls.rejectIncoming(data.chatWith);
      // When the user opens the notification of a call, the service worker asks all tabs which one has the call. The leading tab answers,
      // even if the invitation to the call has yet to arrive there.
      if (data?.type === 'OPEN_CALL' && store.get().isCryptoLeader) ports[0]?.postMessage(true);
    },
    { signal },
  );

  const whenClosed = () => {
    void calls.leave();
    void stateSaver.save();
  };
  // Another listener for "pagehide" saves the state. This listener has to run first, so that the end of the call is saved as well. It does
  // so because it uses the capture phase.
  addEventListener('pagehide', whenClosed, { signal, capture: true });

  // Browsers play no sound before the user has touched the page. This prepares the ringtone at the first touch.
  const unlockSound = () => void withSound(() => {});
  for (const touch of USER_INPUT_EVENTS_THAT_ALLOW_SOUND)
    addEventListener(touch, unlockSound, { once: true, passive: true, signal });

  // Browsers also report each new estimate of the connection speed. Only a change of the network type matters here.
  let { type } = networkWatchdog.getState();
  const onNetworkChange = (now: NetworkState) => {
    if (now.isOnline && now.type !== type) calls.triggerNetworkHandover();
    type = now.type;
  };
  addEventListener('online', calls.triggerNetworkHandover, { signal });

  const undo = [
    phone.onNotificationAction((action) => handleAction(action)),
    networkWatchdog.onNetworkChange(onNetworkChange),
    // When the user blocks or deletes the other person, in this or another tab, the call ends, because their signals no longer arrive.
    watch(store, selectRemovedPeer, (did) => did && void calls.leave(did)),
  ];
  return () => {
    ending.abort();
    for (const stop of undo) stop();
  };
}
