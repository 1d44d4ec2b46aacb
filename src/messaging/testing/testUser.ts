/**
 * A person's app without a page: the real services of messaging, a real crypto worker and a real connection to a gateway. Databases are in
 * memory and outlive a restart of the app. Call `stubPage` first.
 */
import { WebSocket } from 'ws';
import { CryptoWorkerClient, type WorkerPort } from '../../crypto/CryptoWorkerClient';
import { systemClock } from '../../crypto/clock';
import { createCryptoWorker } from '../../crypto/cryptoWorker';
import type { CryptoRecordKey } from '../../crypto/stateStore';
import type { Kv } from '../../device/kv';
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { Services } from '../../foundation/app';
import { randomBytes, randomHex, randomIntBelow } from '../../foundation/bytes';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import type { Did } from '../../foundation/records';
import { GatewayClient } from '../../gateway/GatewayClient';
import { browserPorts, type GatewaySocket } from '../../gateway/gatewayPorts';
import { createGroups } from '../../groups/createGroups';
import { groupRooms } from '../../groups/groupRooms';
import { createConversationActions } from '../../shell/actions/conversationActions';
import { createKnownPeople } from '../contacts/knownPeople';
import { createMessaging } from '../createMessaging';
import { createMessageClock } from '../messageClock';
import { createReceiving } from '../receiving/createReceiving';
import { createScheduledMessages } from '../sending/scheduledMessages';
import { knownClock, messagingStore } from './fixtures';

export type TestUser = Awaited<ReturnType<typeof startTestUser>>;
export type TestDisk = ReturnType<typeof createTestDisk>;

/** The storage of a device, which outlives a restart of the app. */
export const createTestDisk = () => {
  function createRecord() {
    let stored: unknown = null;
    return {
      read: () => stored,
      write(value: unknown) {
        stored = value;
      },
    };
  }
  const [otherDevice, published] = [createRecord(), createRecord()];
  return {
    app: createMemoryKv(),
    crypto: createMemoryKv<CryptoRecordKey>(),
    otherDevice,
    published,
    deviceId: randomHex(),
  };
};

/** Wraps a database so that it neither reads nor writes after the test has closed the simulated page. */
function whileOpen<K extends string>(kv: Kv<K>, page: { isClosed: boolean }): Kv<K> {
  const guarded = Object.entries(kv).map(([name, operation]) => [
    name,
    (...args: never[]) =>
      page.isClosed ? new Promise(() => {}) : (operation as (...args: never[]) => unknown)(...args),
  ]);
  return Object.fromEntries(guarded);
}

/** Runs the crypto worker in this thread. */
function startWorker(kv: Kv<CryptoRecordKey>): (tabId: string) => WorkerPort {
  return (tabId) => {
    const port: WorkerPort = {
      onmessage: null,
      onmessageerror: null,
      onerror: null,
      terminate() {},
      postMessage: (message) => void worker.receive(structuredClone(message) as never),
    };
    const worker = createCryptoWorker({
      tabId,
      kv,
      subtle: crypto.subtle,
      locks: null,
      openChannel: () => null,
      clock: systemClock,
      fetch: fetchWithTimeout,
      randomBytes,
      randomIntBelow,
      post: (data) => void setImmediate(() => port.onmessage?.({ data: structuredClone(data) } as MessageEvent)),
    });
    return port;
  };
}

function openSocket(url: string): GatewaySocket {
  const socket = new WebSocket(url);
  // Without a listener for errors, Node throws if the socket is closed before it was open. Browsers do not.
  socket.on('error', () => {});
  return socket as unknown as GatewaySocket;
}

type Options = {
  name: string;
  origin: string;
  disk?: TestDisk;
  /** The private key of an existing account; without it, a new account is created. */
  seedHex?: string;
  now?(): number;
};

/** Loads the stored state and starts the crypto worker. `connect` then logs in. */
export async function startTestUser({ name, origin, disk = createTestDisk(), seedHex, now = Date.now }: Options) {
  let hasArrived = seedHex !== undefined;
  const page = { isClosed: false };
  const kv = whileOpen(disk.app, page);
  const cryptoClient = new CryptoWorkerClient(startWorker(whileOpen(disk.crypto, page)));
  const { identity } = await cryptoClient.init(origin, name, seedHex);
  const store = messagingStore({ httpBase: origin, myIdentity: identity, myAvatar: '🦊' });
  const nextMessageId = createMessageClock(now);
  const toasts: string[] = [];

  const services = {} as Services;
  const common = { store, services, now, clock: knownClock(now), nextMessageId, fetch: fetchWithTimeout };
  const known = createKnownPeople({ kv, fetch: fetchWithTimeout });
  Object.assign(services, {
    ...known,
    ...createReceiving({ ...common, otherDeviceRecord: disk.otherDevice, publishedRecord: disk.published }),
    scheduledMessages: createScheduledMessages({ ...common, kv }),
    ...createMessaging({
      ...common,
      kv,
      contactStore: known.contactStore,
      network: { isOnline: () => true, page: new EventTarget() },
    }),
    // Simple replacements for the screens and other features of the app, which these tests leave out.
    session: null,
    features: groupRooms({ services }),
    toast: (text: string) => void toasts.push(text),
    shownMedia: { hasArrived: () => {} },
    overlays: { confirm: async () => true },
    threads: { openThread: (did: Did) => store.set('activeContactDid', did) },
    accountCopy: { followPeople: async () => true },
    conversationActions: createConversationActions({ store, services }),
    offlineCatchUp: { countMessage: () => {} },
    incoming: { arrived: () => {}, seen: () => {}, met: () => {} },
    platformPush: { showNotification: async () => undefined },
    mayInterrupt: () => true,
    // The rate limit is off, because tests write faster than people.
    sendRateLimiter: { canSendMessage: () => ({ allowed: true }), recordSentMessage: () => {} },
  });
  Object.assign(services, createGroups({ ...common, kv }));
  const { historyStore } = services;

  store.set('contacts', await historyStore.loadContacts());
  store.set('conversations', await historyStore.loadConversations());
  store.set('drafts', await historyStore.loadDrafts());
  await services.groupLogs.load(identity.did);
  store.set('storedStateLoaded', true);

  let stopGroups: (() => void)[] = [];

  return {
    did: identity.did,
    name,
    disk,
    store,
    services,
    toasts,
    thread: (did: Did) => store.get().conversations[did] ?? [],

    async connect(): Promise<void> {
      const gateway = new GatewayClient(`${origin.replace('http', 'ws')}/ws`, 'direct', {
        ...browserPorts,
        openSocket,
        openChannel: () => null,
        deviceId: () => disk.deviceId,
      });
      gateway.setAuthSigner(cryptoClient.signAuth);
      gateway.onIncomingMessage(services.inboundDispatcher);
      gateway.onDevices(services.otherDevice.heard);
      gateway.onAuthOk(() => {
        services.otherDevice.loggedIn({ hasArrived });
        hasArrived = false;
        services.ownKeys.loggedIn();
        services.receipts.loggedIn();
        services.undecryptedEnvelopes.beginAnew();
        void services.ownKeys.publish();
        services.groupLogs.afterLogin();
        services.groupKeys.afterLogin();
        services.outboxSync.scheduleOutboxFlush();
      });
      services.session = { crypto: cryptoClient, gateway, identity };
      stopGroups = [services.groupLogs.start(), services.groupKeys.start()];
      gateway.connect();
      if (!(await gateway.waitForAuth(20_000))) throw new Error(`${name} could not log in`);
      // Like the app, try several times to publish the public keys, because the first request may time out on a busy machine.
      for (let tries = 0; tries < 10 && (await services.ownKeys.publish()) === 'unknown'; tries++)
        await new Promise((rested) => setTimeout(rested, 500));
    },

    /** Simulates that the user touches this device. */
    async touch(): Promise<void> {
      services.otherDevice.touched();
      await services.ownKeys.publish();
    },

    /** Closes the page without saving, like a crash. */
    close(): void {
      page.isClosed = true;
      for (const stop of stopGroups) stop();
      services.session?.gateway.dispose();
      services.session = null;
      services.outboxSync.cancelOutboxFlush();
    },
  };
}
