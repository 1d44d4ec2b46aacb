/** A user with a phone, on which the app may be open in several tabs. */
import { CryptoWorkerClient, type WorkerPort } from '../../../crypto/CryptoWorkerClient';
import { systemClock } from '../../../crypto/clock';
import type { Chance } from '../../../crypto/core/testing/chance';
import { createCryptoWorker } from '../../../crypto/cryptoWorker';
import type { CryptoRecordKey } from '../../../crypto/stateStore';
import type { Kv } from '../../../device/kv';
import { createMemoryKv } from '../../../device/testing/memoryKv';
import { watchedKv } from '../../../device/testing/watchedKv';
import { markPendingDeviceTransfer } from '../../../foundation/pendingDeviceTransfer';
import type { ChatMessage, Contact, Conversations, Did } from '../../../foundation/records';
import { createContactStore } from '../../stored/contactStore';
import { createHistoryStore } from '../../stored/historyStore';
import { joinConversations } from '../../stored/storedConversations';
import { createConnection } from './connection';
import type { Gateway } from './gateway';
import { closePage, createDevice, inPage, openPage, outsidePages, type Page, whileOpen } from './pages';
import { type App, openApp } from './tab';
import type { Texts } from './writtenMessages';

export const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));

/**
 * A fake cipher that leaves stored keys unencrypted. Real ciphers run on other threads, so the order of events would not depend on the seed
 * alone.
 */
const subtle = {
  generateKey: async () => ({}),
  encrypt: async (_how: unknown, _key: unknown, data: Uint8Array) => data.slice().buffer,
  decrypt: async (_how: unknown, _key: unknown, data: Uint8Array) => data.slice().buffer,
} as never;

export type Tab = { page: Page; app?: App };
export type Person = Awaited<ReturnType<typeof createPerson>>;
type World = { gateway: Gateway; chance: Chance; texts: Texts };

/** Creates a phone on which the account has just been set up. No tab is open yet. */
async function createPhone(name: string, { gateway, chance }: World, seedHex?: string) {
  const device = createDevice();
  const line = createConnection(gateway, chance);
  let isFullUntil = 0;
  const disk = createMemoryKv();
  const keys = watchedKv(createMemoryKv<CryptoRecordKey>(), async (write) => {
    if (Date.now() < isFullUntil) throw new Error('The disk is full');
    return write();
  });
  /** Answers requests for a user's public keys, and refuses all others. */
  const fetch = async (url: string): Promise<Response> => {
    await sleep(chance.below(40));
    if (!line.isGood()) throw new Error('offline');
    const [, did] = /prekeys\/(did.+)$/.exec(decodeURIComponent(url)) ?? [];
    const bundle = did && gateway.bundleOf(did);
    const status = did ? (bundle ? 200 : 404) : 503;
    const [json, text] = [async () => bundle, async () => JSON.stringify(bundle)];
    return { ok: status === 200, status, json, text } as Response;
  };
  const soon = (then: () => void) => void outsidePages(() => setTimeout(then, chance.below(10)));
  const crypto = new CryptoWorkerClient((tabId) => {
    const port: WorkerPort = {
      ...{ onmessage: null, onmessageerror: null, onerror: null, terminate() {} },
      postMessage: (message) => soon(() => void worker.receive(structuredClone(message) as never)),
    };
    const worker = createCryptoWorker({
      ...{ tabId, subtle, kv: keys, locks: null, openChannel: () => null, clock: systemClock, fetch: fetch as never },
      ...{ randomBytes: chance.bytes, randomIntBelow: chance.below },
      post: (data) => soon(() => port.onmessage?.({ data } as MessageEvent)),
    });
    return port;
  });
  const { identity } = await crypto.init('https://gateway', name, seedHex);
  return {
    ...{ device, line, disk, crypto, fetch: fetch as typeof globalThis.fetch, did: identity.did },
    fillDisk() {
      isFullUntil = Date.now() + 1_500;
    },
  };
}

export async function createPerson(name: string, world: World) {
  const { chance } = world;
  const tabs: Tab[] = [];
  let phone = await createPhone(name, world);
  const seedHex = await phone.crypto.exportPrivateKey();
  /** The longest time that one access to the disk of this simulated phone takes. */
  let slownessMs = chance.pick([0, 2, 10, 60]);
  let diskBusyUntil = 0;

  /** A slow database. It handles the requests of all pages in the order in which they were made, as browsers do. */
  function slowDisk(page: Page, { disk } = phone): Kv {
    const slow = Object.entries(disk).map(([operation, run]) => [
      operation,
      async (...given: never[]) => {
        diskBusyUntil = Math.max(diskBusyUntil, performance.now() + chance.below(slownessMs + 1));
        await sleep(diskBusyUntil - performance.now());
        return whileOpen(page, (run as (...given: never[]) => Promise<unknown>)(...given));
      },
    ]);
    return Object.fromEntries(slow);
  }

  async function open(): Promise<void> {
    const tab: Tab = { page: openPage(phone.device) };
    const { page } = tab;
    tabs.push(tab);
    await inPage(page, async () => {
      const app = await openApp({
        ...phone,
        ...world,
        page,
        name,
        kv: slowDisk(page),
        tabNumber: () => Math.max(0, tabs.indexOf(tab)),
      });
      world.texts.watch(name, app);
      tab.app = app;
      if (tabs[0] === tab) app.lead();
    });
  }

  /** Closes the page without saving, like a crash. The next tab takes over the connection. */
  async function close(tab: Tab): Promise<void> {
    const isLeader = tabs[0] === tab;
    tabs.splice(tabs.indexOf(tab), 1);
    closePage(tab.page);
    const [next] = tabs;
    if (!next) await open();
    else if (isLeader) inPage(next.page, () => next.app?.lead());
  }

  /** Calls `act` in the leading tab, or does nothing while the page of that tab is still loading. */
  function inLeadingTab<R>(act: (app: App) => R): R | undefined {
    const [tab] = tabs;
    return tab?.app && inPage(tab.page, () => act(tab.app!));
  }

  return {
    name,
    did: phone.did,
    tabs,
    open,
    close,
    inLeadingTab,
    fillDisk: () => phone.fillDisk(),
    isClockAhead: () => phone.device.aheadMs > 0,
    setClock(aheadMs: number) {
      phone.device.aheadMs = aheadMs;
    },
    reconnect: () => inLeadingTab((app) => app.reconnect()),
    isOnline: () => phone.line.isGood(),
    connectionChangedAt: () => phone.line.setAt(),
    setConnection(state: Parameters<typeof phone.line.set>[0]) {
      phone.line.set(state);
      if (state !== 'good') return;
      for (const { page } of tabs) inPage(page, () => page.events.dispatchEvent(new Event('online')));
      inLeadingTab((app) => app.resume());
    },

    /** The user loses the phone. The account moves to a new one with its contacts, and perhaps with its chats. */
    async changePhone(withChats: boolean, pauseMs: number): Promise<void> {
      const states = tabs.flatMap(({ app }) => app?.store.get() ?? []);
      const { contacts } = states[0]!;
      // Like a real backup, the copy contains the changes of all tabs. A single tab may not know yet that a message was unsent in another one
      // a moment ago. With that tab's copy, the new phone could never find out.
      const conversations = states.map((state) => state.conversations).reduce((a, b) => joinConversations({}, a, b));
      for (const { page } of tabs.splice(0)) closePage(page);
      phone.line.set('dead');
      await sleep(pauseMs);
      slownessMs = chance.pick([0, 2, 10, 60]);
      const next = await createPhone(name, world, seedHex);
      phone = next;
      const page = openPage(next.device);
      await inPage(page, async () => {
        markPendingDeviceTransfer();
        await moveIn(next.disk, contacts, withChats ? withoutMarks(conversations) : {});
      });
      closePage(page);
      await open();
    },
  };
}

/**
 * Removes the marks of edits and unsendings that wait to be sent, because they waited in the old phone's outbox, which does not move to the
 * new phone.
 */
const withoutMarks = (conversations: Conversations): Conversations =>
  Object.fromEntries(
    Object.entries(conversations).map(([did, rows]) => [
      did,
      rows.map((row) => ({ ...row, isChangeWaiting: undefined })),
    ]),
  );

async function moveIn(
  kv: Kv,
  contacts: readonly Contact[],
  conversations: Readonly<Record<Did, readonly ChatMessage[]>>,
) {
  const history = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: Date.now });
  await Promise.all([history.loadContacts(), history.loadConversations()]);
  await history.saveContacts(contacts);
  await history.saveConversations(conversations);
}
