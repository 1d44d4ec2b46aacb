/** Keeps the state up with what the gateway reports, and does what each login asks for. */
import { encodePeerOfflineControl } from '../../foundation/controlMessage';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Contact, Did } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import type { MailboxFullNotice } from '../../gateway/GatewayClient';
import { displayNameForDid, updateContact } from '../../messaging/contactList';
import { appendMessages } from '../../messaging/conversations';
import { nextMessageId } from '../../messaging/messageClock';
import { systemRow } from '../../messaging/systemRow';
import type { App } from '../services';
import { createAfterLogin } from './afterLogin';
import type { Run } from './startSession';

/** A connection that is back this soon was never worth a word. */
const DISCONNECT_GRACE_MS = 2_800;

const mailboxFullKey = ({ stored, dropped }: MailboxFullNotice): TextKey =>
  stored ? (dropped > 0 ? 'sendErr.mailboxFullDropped' : 'sendErr.mailboxFull') : 'sendErr.mailboxFullNotStored';

/** Returns the undo. */
export function followGateway(app: App, run: Run): () => void {
  const { store, services } = app;
  const { gateway } = services.session!;
  const me = run.identity.did;
  const afterLogin = createAfterLogin(app, run);
  let disconnected: ReturnType<typeof setTimeout> | undefined;

  const setOnline = (did: Did, isOnline: boolean) =>
    store.set('contacts', (contacts) =>
      updateContact(contacts, did, (contact) =>
        contact.isAi || contact.isGroup || Boolean(contact.isOnline) === isOnline ? contact : { ...contact, isOnline },
      ),
    );

  const showPeers: Parameters<typeof gateway.onPeersUpdate>[0] = (dids, presence) => {
    const others = dids.map(normalizeDid).filter((did) => did && !sameDid(did, me));
    const online = new Set(others);
    store.set('onlinePeerDids', (now) =>
      now.length === others.length && now.every((did) => online.has(did)) ? now : others,
    );
    store.set(
      'presenceByDid',
      Object.fromEntries(
        presence.map(({ did, state }) => [normalizeDid(did), state]).filter(([did]) => did && did !== me),
      ),
    );
    store.set('contacts', (contacts) => {
      const isStale = ({ did, isAi, isGroup, isOnline }: Contact) =>
        !isAi && !isGroup && Boolean(isOnline) !== online.has(normalizeDid(did));
      if (!contacts.some(isStale)) return contacts;
      return contacts.map((contact) => (isStale(contact) ? { ...contact, isOnline: !contact.isOnline } : contact));
    });
  };

  const reconnected = () => {
    clearTimeout(disconnected);
    disconnected = undefined;
  };

  gateway.onAuthOk(() => {
    reconnected();
    afterLogin.onAuthOk();
  });
  gateway.onBundleStored(afterLogin.onBundleStored);
  gateway.onBundleRejected(afterLogin.onBundleRejected);
  gateway.onPendingQueueChange((count) => store.set('pendingOutboundCount', count));
  gateway.onIncomingMessage(services.inboundDispatcher);

  gateway.onDisconnected(() => {
    // Every attempt that fails reports it again.
    disconnected ??= setTimeout(() => {
      store.set('gatewayStatus', (now) => (now === 'key_fail' || now === 'load_fail' ? now : 'reconnect'));
      // Nobody can be known to be there.
      showPeers([], []);
    }, DISCONNECT_GRACE_MS);
  });
  gateway.onRttUpdate(() => {
    reconnected();
    store.set('gatewayStatus', (now) => (now === 'key_fail' ? now : 'ok'));
  });

  gateway.onPeersUpdate(showPeers);
  gateway.onPeerOnline((peer) => {
    const did = normalizeDid(peer);
    if (!did || sameDid(did, me)) return;
    store.set('onlinePeerDids', (now) => (now.includes(did) ? now : [...now, did]));
    store.set('presenceByDid', (now) => ({ ...now, [did]: 'online' as const }));
    setOnline(did, true);
  });
  gateway.onPeerOffline((peer) => {
    const did = normalizeDid(peer);
    store.set('onlinePeerDids', (now) => now.filter((other) => other !== did));
    store.set('presenceByDid', ({ [did]: _, ...others }) => others);
    setOnline(did, false);
  });

  gateway.onOfflineQueued(({ recipientDid }) => {
    const { friendReqs, contacts } = store.get();
    if (friendReqs.some(({ did, direction }) => direction === 'out' && sameDid(did, recipientDid)))
      return services.toast(translate('toast.friendOffline'));
    const text = encodePeerOfflineControl(displayNameForDid(contacts, recipientDid));
    const notice = systemRow(recipientDid, nextMessageId(), text);
    store.set('conversations', (all) => appendMessages(all, recipientDid, notice));
  });
  gateway.onMailboxFull((notice) => {
    const name = displayNameForDid(store.get().contacts, notice.recipientDid);
    services.toast(translate(mailboxFullKey(notice), { name, n: notice.dropped }));
  });

  return () => {
    clearTimeout(disconnected);
    afterLogin.stop();
    services.outboxSync.cancelOutboxFlush();
  };
}
