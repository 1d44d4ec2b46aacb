/**
 * Every service of the app, built once and in one place. A service gets what it needs as dependencies and reads the other
 * services when it is called, so the order below is no more than an order of reading.
 */
import { createAccountServices } from '../crypto/vault/accountServices';
import type { Services, Store } from '../foundation/app';
import { sharedNow as now } from '../foundation/clock';
import { getDaemonToken } from '../foundation/daemonTokens';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { KeepAliveBridge } from '../foundation/keepAliveBridge';
import { kv } from '../foundation/kv';
import { createBackgroundNotices } from '../gateway/backgroundNotices';
import { createContactStore } from '../messaging/contactStore';
import { createQuorIdService } from '../messaging/contacts/quorIdService';
import { createHistoryStore } from '../messaging/historyStore';
import { createInboundDispatcher } from '../messaging/inboundDispatcher';
import { createInboxChannel } from '../messaging/inboxChannel';
import { nextMessageId } from '../messaging/messageClock';
import { createMessageOutbox } from '../messaging/messageOutbox';
import { createMessageSender } from '../messaging/messageSender';
import { type ConnectionInfo, createNetworkWatchdog } from '../messaging/networkWatchdog';
import { createOutboxSync } from '../messaging/outboxSync';
import { createPeerSignals } from '../messaging/peerSignals';
import { ProfileStore } from '../messaging/profileStore';
import { createSendControl } from '../messaging/sendControl';
import { createSendRateLimiter } from '../messaging/sendRateLimiter';
import { createSessionRecovery } from '../messaging/sessionRecovery';
import { createStateSaver } from '../messaging/stateSaver';
import { createMessageActions } from '../thread/messageActions';
import { createOverlays } from '../ui';
import { createConversationActions } from './actions/conversationActions';
import { createDrafts } from './actions/drafts';
import { createFriendActions } from './actions/friendActions';
import { createIncoming } from './actions/incoming';
import { createThreads } from './actions/threads';
import { createToast } from './actions/toast';
import { createAccountHost } from './session/accountHost';
import { createOfflineCatchUp } from './session/offlineCatchUp';
import { createSessionRunner } from './session/sessionRunner';

export type App = { store: Store; services: Services };

export function createServices(store: Store): Services {
  const services = {} as Services;
  const app = { store, services };
  const contactStore = createContactStore({ kv });
  const historyStore = createHistoryStore({ kv, contactStore, now });
  const queueing = { kv, now, locks: navigator.locks };

  return Object.assign(services, {
    // What the screens ask and tell.
    overlays: createOverlays(),
    toast: createToast(store),

    // What this device keeps.
    profileStore: ProfileStore,
    contactStore,
    historyStore,
    stateSaver: createStateSaver({ store, historyStore }),
    drafts: createDrafts(app),

    // The account, and the session that runs on it: filled by each start-up.
    ...createAccountServices(createAccountHost(app)),
    sessionRunner: createSessionRunner(app),
    session: null,

    // The way out.
    sendRateLimiter: createSendRateLimiter(),
    networkWatchdog: createNetworkWatchdog({
      now,
      isOnline: () => navigator.onLine,
      connection: (navigator as { connection?: ConnectionInfo }).connection,
      page: window,
    }),
    backgroundNotices: createBackgroundNotices({
      now,
      getToken: getDaemonToken,
      keepAlive: KeepAliveBridge,
      toast: (...line) => services.toast(...line),
    }),
    messageOutbox: createMessageOutbox({ ...app, ...queueing }),
    outboxSync: createOutboxSync(app),
    sendControl: createSendControl({ ...app, nextMessageId }),
    messageSender: createMessageSender({
      ...app,
      now,
      nextMessageId,
      clearDraft: (did) => services.drafts.flushDraftForDid(did, ''),
      stopTyping: () => services.peerSignals.stopTypingSignal(),
      sendEdit: (...edit) => services.messageActions.sendEdit(...edit),
    }),

    // The way in.
    sessionRecovery: createSessionRecovery({ ...app, now, nextMessageId }),
    inboxChannel: createInboxChannel({ ...app, now }),
    inboundDispatcher: createInboundDispatcher({ ...app, now }),
    incoming: createIncoming(app),
    offlineCatchUp: createOfflineCatchUp(),

    // People and conversations.
    quorIdService: createQuorIdService({ fetch: fetchWithTimeout }),
    peerSignals: createPeerSignals({ ...app, now, nextMessageId }),
    friendActions: createFriendActions(app),
    conversationActions: createConversationActions(app),
    threads: createThreads(app),
    messageActions: createMessageActions({ ...app, now, nextMessageId }),

    // Subsystems that are not there yet.
    groupSending: null,
    mediaSending: null,
    assistant: null,
    avatarPhotos: null,
    inboundPorts: {},
  } satisfies Services);
}
