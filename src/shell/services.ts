/**
 * Every service of the app, built once and in one place. A service gets what it needs as dependencies and reads the other
 * services when it is called, so the order below is no more than an order of reading.
 */
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { kv } from '../device/kv';
import type { Services, Store } from '../foundation/app';
import { sharedNow as now } from '../foundation/clock';
import { getDaemonToken } from '../foundation/daemonTokens';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { createBackgroundNotices } from '../gateway/backgroundNotices';
import { createQuorIdService } from '../messaging/contacts/quorIdService';
import { nextMessageId } from '../messaging/messageClock';
import { createInboundDispatcher } from '../messaging/receiving/inboundDispatcher';
import { createOtherTabs } from '../messaging/receiving/otherTabs';
import { createPeerSignals } from '../messaging/receiving/peerSignals';
import { createSessionRecovery } from '../messaging/receiving/sessionRecovery';
import { createUnread } from '../messaging/receiving/unread';
import { createMessageOutbox } from '../messaging/sending/messageOutbox';
import { createMessageSender } from '../messaging/sending/messageSender';
import { type ConnectionInfo, createNetworkWatchdog } from '../messaging/sending/networkWatchdog';
import { createOutboxSync } from '../messaging/sending/outboxSync';
import { createSendControl } from '../messaging/sending/sendControl';
import { createSendRateLimiter } from '../messaging/sending/sendRateLimiter';
import { createContactStore } from '../messaging/stored/contactStore';
import { createHistoryStore } from '../messaging/stored/historyStore';
import { ProfileStore } from '../messaging/stored/profileStore';
import { createStateSaver } from '../messaging/stored/stateSaver';
import { createMessageActions } from '../thread/row/messageActions';
import { createOverlays } from '../ui';
import { createAccountServices } from '../vault/accountServices';
import { createConversationActions } from './actions/conversationActions';
import { createDrafts } from './actions/drafts';
import { createFriendActions } from './actions/friendActions';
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
    otherTabs: createOtherTabs({ ...app, now }),
    inboundDispatcher: createInboundDispatcher({ ...app, now }),
    unread: createUnread(app),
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
