/** Updates the app's state with what the gateway reports, and starts the steps that follow each login. */

import type { App } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import type { MailboxFullNotice } from '../../gateway/GatewayClient';
import type { PeerPresence } from '../../gateway/wire';
import { displayNameForDid } from '../../messaging/contactList';
import { requestTo } from '../../messaging/contacts/friendRequests';
import { appendMessages, updateMessages } from '../../messaging/conversations';
import { nextMessageId } from '../../messaging/messageClock';
import { withoutStaleOfflineNotices } from '../../messaging/messageReducers';
import { systemRow } from '../../messaging/systemRow';
import { encodePeerOfflineControl } from '../../protocol/controlMessage';
import { createAfterLogin } from './afterLogin';
import type { Run } from './run';

/** A lost connection is only shown after this time, so that short interruptions do not alarm the user. */
const SHOW_DISCONNECTED_AFTER_MS = 2_800;

const mailboxFullKey = ({ stored, dropped }: MailboxFullNotice): TextKey =>
  stored ? (dropped > 0 ? 'sendErr.mailboxFullDropped' : 'sendErr.mailboxFull') : 'sendErr.mailboxFullNotStored';

/**
 * Starts to update the app's state by what the gateway reports, such as who is online. The returned function ends this, and cancels what
 * the app still wanted to do after the last login.
 */
export function followGateway(app: App, run: Run): () => void {
  const { store, services } = app;
  const { gateway } = services.session!;
  const me = run.identity.did;
  const afterLogin = createAfterLogin(app, run);
  let disconnected: ReturnType<typeof setTimeout> | undefined;

  const showPeers = (presence: readonly PeerPresence[]) => {
    const others = presence.map(({ did, state }) => [normalizeDid(did), state] as const).filter(([did]) => did !== me);
    // The gateway says every few seconds who is online. If these are the same people as before, keep the old object in the store, so that
    // nothing is drawn again.
    store.set('presenceByDid', (now) =>
      others.length === Object.keys(now).length && others.every(([did, state]) => now[did] === state)
        ? now
        : Object.fromEntries(others),
    );
  };

  const reconnected = () => {
    clearTimeout(disconnected);
    disconnected = undefined;
  };

  gateway.onAuthOk(() => {
    reconnected();
    afterLogin.onAuthOk();
  });
  gateway.onPendingQueueChange((count) => store.set('pendingOutboundCount', count));
  gateway.onIncomingMessage(services.inboundDispatcher);

  gateway.onDisconnected(() => {
    // The gateway client also calls this function after each failed attempt to reconnect. Only the first call starts the timer for showing
    // that the connection is lost.
    disconnected ??= setTimeout(() => {
      store.set('gatewayStatus', (now) =>
        now === 'key_fail' || now === 'load_fail' || now === 'rest' ? now : 'reconnect',
      );
      // Show no friend as online, because without a connection this device does not know who is.
      showPeers([]);
    }, SHOW_DISCONNECTED_AFTER_MS);
  });
  // If the browser says that the network is gone, show immediately that the connection is lost, because the socket notices it only later.
  // If the connection works after all, its next ping sets the status to "ok" again.
  const stopWatching = services.networkWatchdog.onNetworkChange(({ isOnline }) => {
    if (!isOnline) store.set('gatewayStatus', (now) => (now === 'ok' ? 'reconnect' : now));
  });
  gateway.onRttUpdate(() => {
    reconnected();
    store.set('gatewayStatus', (now) => (now === 'key_fail' ? now : 'ok'));
  });

  gateway.onPeersUpdate((_dids, presence) => showPeers(presence));
  gateway.onPeerOnline((peer) => {
    const did = normalizeDid(peer);
    if (!did || sameDid(did, me)) return;
    store.set('presenceByDid', (now) => ({ ...now, [did]: 'online' as const }));
  });
  gateway.onPeerOffline((peer) => {
    const did = normalizeDid(peer);
    store.set('presenceByDid', ({ [did]: _, ...others }) => others);
  });

  gateway.onOfflineQueued(({ recipientDid }) => {
    const { friendReqs, contacts } = store.get();
    if (requestTo(friendReqs, recipientDid)) return services.toast(translate('toast.friendOffline'));
    const text = encodePeerOfflineControl(displayNameForDid(contacts, recipientDid));
    const notice = systemRow(recipientDid, nextMessageId(), text);
    store.set('conversations', (all) =>
      updateMessages(appendMessages(all, recipientDid, notice), recipientDid, withoutStaleOfflineNotices),
    );
  });
  gateway.onMailboxFull((notice) => {
    const name = displayNameForDid(store.get().contacts, notice.recipientDid);
    services.toast(translate(mailboxFullKey(notice), { name, n: notice.dropped }));
  });

  return () => {
    clearTimeout(disconnected);
    stopWatching();
    afterLogin.stop();
    services.outboxSync.cancelOutboxFlush();
  };
}
