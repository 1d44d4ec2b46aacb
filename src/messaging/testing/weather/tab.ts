/** The app in one simulated page, without screens: the real services, crypto worker and gateway client. */
import type { CryptoWorkerClient } from '../../../crypto/CryptoWorkerClient';
import type { Chance } from '../../../crypto/core/testing/chance';
import type { Kv } from '../../../device/kv';
import type { Services } from '../../../foundation/app';
import type { Did } from '../../../foundation/records';
import { GatewayClient } from '../../../gateway/GatewayClient';
import { browserPorts } from '../../../gateway/gatewayPorts';
import { createGroups } from '../../../groups/createGroups';
import { groupRooms } from '../../../groups/groupRooms';
import { groupsLife } from '../../../groups/groupsLife';
import { loadTexts } from '../../../groups/loadTexts';
import { outbox } from '../../../outbox';
import { parsePeerControl } from '../../../protocol/controlMessage';
import { sendScheduled } from '../../../schedule/sendScheduled';
import { createConversationActions } from '../../../shell/actions/conversationActions';
import { followOpenThread } from '../../../shell/effects/followOpenThread';
import { shareConnection } from '../../../shell/effects/shareConnection';
import { shareTime } from '../../../shell/effects/shareTime';
import { createLives } from '../../../shell/session/lives';
import { loadStoredState } from '../../../shell/session/loadStoredState';
import { conversationLife } from '../../../thread/conversationLife';
import { createMessageActions } from '../../../thread/row/messageActions';
import { createKnownPeople } from '../../contacts/knownPeople';
import { createMessaging } from '../../createMessaging';
import { createMessageClock } from '../../messageClock';
import { createIntroduction, createReceiving } from '../../receiving/createReceiving';
import { createScheduledMessages } from '../../sending/scheduledMessages';
import { messagingStore } from '../fixtures';
import type { Connection } from './connection';
import { type Page, whileOpen } from './pages';
import type { Texts } from './writtenMessages';

const MAX_SIMULATED_UPLOAD_TIME_MS = 3_000;
const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));
const outboxLife = await outbox.life();
// Load these files before simulated time starts, because loading would take simulated minutes.
await loadTexts();

export type App = Awaited<ReturnType<typeof openApp>>;

type Deps = {
  page: Page;
  name: string;
  kv: Kv;
  line: Connection;
  chance: Chance;
  /** One crypto worker for all tabs of the device. The test decides which tab leads. */
  crypto: CryptoWorkerClient;
  fetch: typeof fetch;
  /** The number of this browser tab among the tabs of its device, from 0. */
  tabNumber(): number;
  texts: Pick<Texts, 'encrypted'>;
};

/** The crypto worker as this page sees it: it does not answer any more once the page is closed. */
const answersTo = <T extends object>(page: Page, worker: T): T =>
  new Proxy(worker, {
    get(_, name) {
      const value = worker[name as keyof T];
      return typeof value === 'function' ? (...given: unknown[]) => whileOpen(page, value(...given)) : value;
    },
  });

/** Calls `note` with every text that the worker encrypts, without delaying the caller. */
const watched = (worker: CryptoWorkerClient, note: (envelopeId: string, text: string) => void): CryptoWorkerClient =>
  new Proxy(worker, {
    get(_, name) {
      const value = worker[name as keyof CryptoWorkerClient];
      if (name !== 'encrypt' && name !== 'groupEncrypt') return value;
      return (...given: [Did, string]) => {
        const answer = (value as CryptoWorkerClient['encrypt'])(...given);
        answer.then(
          ({ id }) => note(String(id), given[1]),
          () => {},
        );
        return answer;
      };
    },
  });

export async function openApp({ page, name, kv, line, chance, fetch, tabNumber, texts, ...device }: Deps) {
  const crypto = watched(answersTo(page, device.crypto), (id, text) => texts.encrypted(name, id, text));
  const identity = { ...device.crypto.identity!, nickname: name };
  const { clock } = page;
  const { now } = clock;
  const store = messagingStore({ httpBase: 'https://gateway', isCryptoLeader: false, myIdentity: identity });
  const services = {} as Services;
  const app = { store, services };
  const nextMessageId = createMessageClock(now, tabNumber);
  const locks = page.device.locks as unknown as LockManager;
  const common = { ...app, kv, now, clock, nextMessageId, locks, fetch };
  const known = createKnownPeople({ kv, fetch });
  Object.assign(services, {
    ...known,
    ...createReceiving(common),
    ...createMessaging({
      ...common,
      contactStore: known.contactStore,
      network: { isOnline: line.isOnline, page: page.events },
    }),
    ...createGroups(common),
    scheduledMessages: createScheduledMessages(common),
    messageActions: createMessageActions({ ...app, now, nextFrame() {} }),
    conversationActions: createConversationActions(app),
    // Simple replacements for the screens and other features of the app, which the simulation leaves out.
    session: null,
    features: groupRooms(app),
    toast() {},
    overlays: { confirm: async () => true },
    threads: { showThread() {}, openThread() {}, exitThreadView() {} },
    accountCopy: { latest: async () => {}, sync: async () => true, followPeople: async () => true },
    shownMedia: { hasArrived() {} },
    fileTransfers: { forget: async () => {} },
    offlineCatchUp: { countMessage() {} },
    incoming: { arrived() {}, seen() {}, met() {} },
    platformPush: { showNotification: async () => undefined },
    mayInterrupt: () => true,
    sendRateLimiter: { canSendMessage: () => ({ allowed: true }), recordSentMessage() {} },
  });

  const lives = createLives([
    createIntroduction(app),
    conversationLife(app),
    groupsLife(app),
    { start: () => [sendScheduled(app)] },
    outboxLife(app),
  ]);
  services.stateSaver.start();
  services.otherTabs.start();
  services.unread.start();
  await loadStoredState(app, { identity, lives, signal: new AbortController().signal }, () => {});
  for (const begin of [shareTime, shareConnection, followOpenThread]) begin(app);

  const gateway = new GatewayClient('wss://gateway/ws', 'follower', {
    ...browserPorts,
    openSocket: () => line.openSocket(page),
    askTime: clock.ask,
    randomBelow: chance.below,
    isOnline: line.isOnline,
    fetch,
    setCurrent() {},
    syncCredentials() {},
  });
  // Uploads take some time, so that later messages can overtake a file. The simulation leaves out the files themselves.
  gateway.putBlob = async () => {
    await sleep(chance.below(MAX_SIMULATED_UPLOAD_TIME_MS));
    if (!line.isGood()) throw new Error('offline');
    return 'file';
  };
  gateway.setAuthSigner(crypto.signAuth);
  gateway.onIncomingMessage(services.inboundDispatcher);
  gateway.onDisconnected(() => store.set('gatewayStatus', 'reconnect'));
  gateway.onRttUpdate(() => store.set('gatewayStatus', 'ok'));
  gateway.onAuthOk(() => {
    services.outboxSync.scheduleOutboxFlush();
    if (!store.get().isCryptoLeader) return;
    store.set('gatewayStatus', 'ok');
    lives.login();
  });
  services.session = { crypto, gateway, identity };
  lives.start();
  gateway.connect();

  return {
    ...app,
    /** Makes this tab the leading one, which holds the connection. */
    lead() {
      store.set('isCryptoLeader', true);
      lives.lead(true);
      gateway.promoteToLeader();
    },
    /** Checks the connection, as the app does when its user returns to it. */
    resume: () => gateway.resume({ hard: true }),
    /** Logs in again, so that the gateway delivers everything that is still in the mailbox. */
    reconnect: () => gateway.forceReconnect(),
    /** The messages of a conversation, without notices. Leaves out the notices about lost messages, too, which begin with "🔒". */
    thread: (did: Did) =>
      (store.get().conversations[did] ?? []).filter(
        ({ isSystem, text }) => !isSystem && !parsePeerControl(text) && !text.startsWith('🔒'),
      ),
  };
}
