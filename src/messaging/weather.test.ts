/**
 * A storm without browsers: two people with several tabs write, edit, unsend and react while lines, tabs, disks and the gateway fail,
 * and must see the same in the end. Timers and clocks are those of the test, so a schedule takes a part of a second. `SCHEDULES=500`
 * runs more of them, `SEED=123` one again.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { setMaxListeners } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Chance } from '../crypto/core/testing/chance';
import { createMemoryKv } from '../device/testing/memoryKv';
import { memoryStorage } from '../device/testing/stubPage';
import type { Services } from '../foundation/app';
import type { ChatMessage, CipherEnvelope, Did } from '../foundation/records';
import type { Accepted } from '../gateway/connectionRequest';
import { keepQuiet } from '../gateway/testing/quiet';
import { playSchedules } from '../groups/testing/playSchedules';
import { decodeEnvelope } from '../protocol/messageEnvelope';
import { loadStoredState } from '../shell/session/loadStoredState';
import { createMessageActions } from '../thread/row/messageActions';
import { createKnownPeople } from './contacts/knownPeople';
import { createMessaging } from './createMessaging';
import { createMessageClock } from './messageClock';
import { createReceiving } from './receiving/createReceiving';
import { knownClock, messagingStore, person, T } from './testing/fixtures';

const DAY_MS = 86_400_000;
const NIGHT_MS = DAY_MS / 3;
/** What is said of a text then comes too late, and the text itself is still filed under the time at which it was written. */
const NAP_MS = 180_000;
/** So often the gateway writes down what it took. */
const COMMIT_MS = 20;

type Letter = { id: string; envelope: CipherEnvelope & { text: string; service?: true }; at: number };
type Page = { isClosed: boolean };

/** What all tabs of one person share. */
type Browser = { storage: Storage; channels: Map<string, Set<Channel>> };
const browsers = new AsyncLocalStorage<Browser>();

class Channel {
  onmessage: ((event: { data: unknown }) => void) | null = null;
  private readonly all: Set<Channel>;
  constructor(name: string) {
    const { channels } = browsers.getStore()!;
    this.all = channels.get(name) ?? new Set();
    channels.set(name, this.all.add(this));
  }
  postMessage(message: unknown) {
    const data = structuredClone(message);
    for (const other of this.all)
      if (other !== this) setTimeout(() => this.all.has(other) && other.onmessage?.({ data }), 2);
  }
  close() {
    this.all.delete(this);
  }
}

keepQuiet();
beforeEach(() => {
  vi.useFakeTimers({ now: T });
  const storage = () => browsers.getStore()!.storage;
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage().getItem(key),
    setItem: (key: string, value: string) => storage().setItem(key, value),
    removeItem: (key: string) => storage().removeItem(key),
    key: (index: number) => storage().key(index),
    get length() {
      return storage().length;
    },
  });
  vi.stubGlobal('location', new URL('https://halvex.example/'));
  vi.stubGlobal('BroadcastChannel', Channel);
  const [document, window] = [Object.assign(new EventTarget(), { hidden: false }), new EventTarget()];
  // All tabs share them.
  setMaxListeners(0, document, window);
  vi.stubGlobal('document', document);
  vi.stubGlobal('window', window);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));
const never = () => new Promise<never>(() => {});

/** It knows again what it took, and keeps letters until they are settled. */
function createGateway() {
  let taken = new Map<string, Letter>();
  const boxes = new Map<Did, Letter[]>();
  const readers = new Map<Did, (letter: Letter) => void>();
  const boxOf = (did: Did) => boxes.get(did) ?? [];
  return {
    boxOf,
    readers,
    take(envelope: Letter['envelope']): number {
      const known = taken.get(envelope.id);
      if (known) return known.at;
      const letter = { id: `at the gateway ${envelope.id}`, envelope, at: Date.now() };
      taken.set(envelope.id, letter);
      boxes.set(envelope.recipient_did, [...boxOf(envelope.recipient_did), letter]);
      readers.get(envelope.recipient_did)?.(letter);
      return letter.at;
    },
    settle: (did: Did, ids: readonly string[]) =>
      void boxes.set(
        did,
        boxOf(did).filter(({ id }) => !ids.includes(id)),
      ),
    /** What it took last it had yet to write down. */
    kill() {
      const waiting = new Set([...boxes.values()].flat());
      const isKept = (letter: Letter) => waiting.has(letter) || Date.now() - letter.at > COMMIT_MS;
      taken = new Map([...taken].filter(([, letter]) => isKept(letter)));
    },
  };
}
type Gateway = ReturnType<typeof createGateway>;

/** Of the tabs that wait for one name, the next one gets it when its owner is done or closed. */
function createLocks() {
  type Lock = { owner?: Page; waiting: { page: Page; begin(): void }[] };
  const locks = new Map<string, Lock>();
  function release(lock: Lock) {
    const next = lock.waiting.shift();
    lock.owner = next?.page;
    if (next?.page.isClosed) release(lock);
    else next?.begin();
  }
  return {
    of: (page: Page) => ({
      async request(name: string, ...given: unknown[]) {
        const work = given.at(-1) as (lock: object | null) => Promise<unknown>;
        const lock = locks.get(name) ?? { waiting: [] };
        locks.set(name, lock);
        if (lock.owner && (given[0] as { ifAvailable?: boolean }).ifAvailable) return work(null);
        if (lock.owner) await new Promise<void>((begin) => lock.waiting.push({ page, begin }));
        lock.owner = page;
        return work({}).finally(() => release(lock));
      },
    }),
    closed(page: Page) {
      for (const lock of locks.values()) if (lock.owner === page) release(lock);
    },
  };
}

type Act = () => Promise<unknown>;
type Tab = {
  page: Page;
  rows(): readonly ChatMessage[];
  isStarted(): boolean;
  login(): void;
  lead(): void;
  react(emoji: string): Promise<unknown>;
} & Record<'save' | 'failLost' | 'write' | 'edit' | 'unsend', Act>;
type Person = ReturnType<typeof createPerson>;

function createPerson(name: string, did: Did, friend: Did, { chance, gateway }: { chance: Chance; gateway: Gateway }) {
  const browser: Browser = { storage: memoryStorage(), channels: new Map() };
  const [kv, locks] = [createMemoryKv(), createLocks()];
  const slownessMs = chance.pick([0, 2, 10, 60]);
  const tabs: Tab[] = [];
  let line: 'good' | 'cut' | 'dead' = 'good';
  let logins = 1;
  let isFullUntil = 0;
  let [pages, written] = [0, 0];

  /** All tabs write to one connection, in their order. What was not answered is written again on the next one. */
  type Mail = { envelope: Letter['envelope']; page: Page; settle(at: Accepted): void };
  let mail: Mail[] = [];
  const withdrawn: string[] = [];
  const last = { arrival: 0, answer: 0, delivery: 0 };
  function inOrder(way: keyof typeof last, mostMs: number, then: () => void) {
    const login = logins;
    last[way] = Math.max(last[way], Date.now() + chance.below(mostMs));
    setTimeout(() => line === 'good' && login === logins && then(), last[way] - Date.now());
  }
  const transmit = (one: Mail) =>
    inOrder('arrival', 20, () => {
      const at = gateway.take(structuredClone(one.envelope));
      inOrder('answer', chance.below(5) ? 30 : 300, () => {
        mail = mail.filter((other) => other !== one);
        if (!one.page.isClosed) one.settle(at);
      });
    });

  function login() {
    logins++;
    Object.assign(last, { arrival: 0, answer: 0, delivery: 0 });
    const isTakenBack = ({ envelope }: Mail) => withdrawn.includes(envelope.id);
    for (const one of mail) if (isTakenBack(one) && !one.page.isClosed) one.settle(false);
    mail = mail.filter((one) => !one.page.isClosed && !isTakenBack(one));
    mail.forEach(transmit);
    for (const tab of tabs) tab.login();
  }

  async function open(): Promise<Tab> {
    const page: Page = { isClosed: false };
    const prefix = `${did} ${++pages}`;
    const store = messagingStore({ isCryptoLeader: !tabs.length, myIdentity: { did, nickname: name, createdAt: 0 } });
    const services = {} as Services;
    const [now, slowKv] = [Date.now, { ...kv }] as const;
    for (const [operation, run] of Object.entries(kv))
      Object.assign(slowKv, {
        [operation]: async (...given: never[]) => {
          await sleep(chance.below(slownessMs + 1));
          return page.isClosed ? never() : (run as (...given: never[]) => unknown)(...given);
        },
      });
    /** In the crypto worker, whose disk may be full. */
    const inWorker = async <R>(answer: R): Promise<R> => {
      await sleep(chance.below(20));
      if (page.isClosed) return never();
      if (now() < isFullUntil) throw new Error('The disk is full');
      return answer;
    };
    const common = {
      ...{ store, services, now, clock: knownClock(now), nextMessageId: createMessageClock(now) },
      fetch: async () => new Response(null, { status: 503 }),
    };
    const network = { isOnline: () => true, page: new EventTarget() };
    let encrypted = 0;
    const isReady = () => !page.isClosed && line !== 'cut';
    const session = {
      identity: store.get().myIdentity,
      crypto: {
        encrypt: (to: Did, text: string, _bundle?: unknown, id = `${prefix} ${++encrypted}`) =>
          inWorker({ type: 'MESSAGE', id, sender_did: did, recipient_did: to, text }),
        decrypt: ({ text }: Letter['envelope']) => inWorker({ text }),
        confirmSaved: async () => true,
        publicBundle: never,
      },
      gateway: {
        isReady,
        deliverEnvelope: async (envelope: Letter['envelope']) =>
          isReady() &&
          new Promise<Accepted>((settle) => {
            const one = { envelope, page, settle };
            mail.push(one);
            transmit(one);
          }),
        withdraw: (ids: readonly string[]) => void withdrawn.push(...ids),
        confirmSaved: (ids: readonly string[]) => inOrder('arrival', 20, () => gateway.settle(did, ids)),
        forceReconnect: login,
        getLastPongAt: now,
        waitForAuth: async () => isReady(),
        checkAndReconnect() {},
        resume() {},
      },
    };
    const known = createKnownPeople({ kv: slowKv, fetch: common.fetch });
    const { contactStore } = known;
    Object.assign(
      services,
      known,
      createReceiving(common),
      createMessaging({ ...common, kv: slowKv, contactStore, locks: locks.of(page) as never, network }),
      {
        features: { controls: {}, inbound: {}, outbound: {} },
        toast() {},
        threads: { showThread() {} },
        offlineCatchUp: { countMessage() {} },
        incoming: { arrived() {}, seen() {} },
        platformPush: { showNotification: async () => undefined },
        sendRateLimiter: { canSendMessage: () => ({ allowed: true }), recordSentMessage() {} },
      },
    );
    const actions = createMessageActions({ store, services, now });
    const rows = () => (store.get().conversations[friend] ?? []).filter(({ isSystem }) => !isSystem);
    const newest = (isIt: (message: ChatMessage) => boolean) => rows().findLast((one) => !one.recalled && isIt(one));
    const isOwn = ({ isSelf, status }: ChatMessage) => isSelf && status !== 'failed';
    const receive = ({ id, envelope, at }: Letter) =>
      void services.inboundDispatcher({ envelope: structuredClone(envelope), relayed_at: at, delivery_id: id });
    const inBrowser = AsyncLocalStorage.snapshot();
    let isStarted = false;

    const tab: Tab = {
      page,
      rows,
      isStarted: () => isStarted,
      login: () =>
        inBrowser(() => {
          if (!isStarted) return;
          const leads = () => !page.isClosed && store.get().isCryptoLeader;
          if (leads()) {
            gateway.readers.set(did, (letter) => inOrder('delivery', 20, () => leads() && receive(letter)));
            gateway.boxOf(did).forEach(receive);
          }
          services.outboxSync.scheduleOutboxFlush();
        }),
      lead: () => inBrowser(() => store.set('isCryptoLeader', true)),
      save: () => inBrowser(services.stateSaver.save),
      /** What a page ended before it had noted as sent or waiting. */
      failLost: () => inBrowser(services.messageOutbox.failLost),
      write: () => inBrowser(() => services.messageSender.send(friend, { body: `${name}${++written}` })),
      edit: () =>
        inBrowser(async () => {
          const message = newest(isOwn);
          if (message) await actions.sendEdit(friend, message.id, `${decodeEnvelope(message.text).body}~`);
        }),
      unsend: () =>
        inBrowser(async () => {
          const message = newest(isOwn);
          if (message) await actions.sendRecall(friend, message);
        }),
      react: (emoji: string) =>
        inBrowser(async () => {
          const message = newest(() => true);
          if (message) await actions.sendReaction(friend, message.id, emoji);
        }),
    };
    tabs.push(tab);
    services.stateSaver.start();
    services.otherTabs.start();
    const run = {
      identity: store.get().myIdentity!,
      lives: { load: async () => {} },
      signal: new AbortController().signal,
    };
    await loadStoredState({ store, services }, run as never, () => {});
    if (!store.get().contacts.length) store.set('contacts', [person(friend, 'Friend')]);
    Object.assign(services, { session });
    isStarted = true;
    tab.login();
    return tab;
  }

  const openHere = () => browsers.run(browser, open);
  return {
    name,
    tabs,
    login,
    open: openHere,
    isOnline: () => line === 'good',
    fillDisk() {
      isFullUntil = Date.now() + 1_500;
    },
    setLine(next: typeof line) {
      const isBack = next === 'good' && line !== 'good';
      line = next;
      if (isBack) login();
    },
    async close(tab: Tab) {
      const isLeader = tabs[0] === tab;
      tabs.splice(tabs.indexOf(tab), 1);
      tab.page.isClosed = true;
      locks.closed(tab.page);
      const [next] = tabs;
      if (!next) await openHere();
      else if (isLeader) {
        next.lead();
        next.login();
      }
    },
  };
}

type Step = (person: Person, tab: Tab, chance: Chance, world: { all: readonly Person[]; gateway: Gateway }) => unknown;
/** What happens, and how often. */
const STEPS: readonly [weight: number, name: string, Step][] = [
  [30, 'writes', (_, tab) => tab.write()],
  [10, 'edits', (_, tab) => tab.edit()],
  [9, 'unsends', (_, tab) => tab.unsend()],
  [8, 'reacts', (_, tab, chance) => tab.react(chance.pick(['👍', '❤️']))],
  [
    8,
    'has no line',
    async (person, _, chance) => {
      person.setLine(chance.pick(['cut', 'dead']));
      await sleep(chance.below(4_000));
      person.setLine('good');
    },
  ],
  [
    4,
    'meets a killed gateway',
    (_person, _tab, _chance, { all, gateway }) => {
      gateway.kill();
      for (const person of all) if (person.isOnline()) person.login();
    },
  ],
  [5, 'opens a tab', ({ tabs, open }) => tabs.length < 3 && open()],
  [
    8,
    'closes a tab',
    (person, tab) => {
      void tab.save();
      return person.close(tab);
    },
  ],
  [3, 'has a tab that crashes', (person, tab) => person.close(tab)],
  [3, 'has a full disk', (person) => person.fillDisk()],
  [
    2,
    'sleeps, as all do',
    (_person, _tab, chance, { all }) => {
      for (const { setLine } of all) setLine('dead');
      vi.setSystemTime(Date.now() + chance.pick([NAP_MS, NIGHT_MS]));
      for (const { setLine } of all) setLine('good');
    },
  ],
];
const DRAWN = STEPS.flatMap((one) => Array.from({ length: one[0] }, () => one));

/** As both see it. */
const view = ({ rows }: Tab) =>
  rows().flatMap(({ text, recalled, status, reactions = [] }) => {
    const emojis = reactions.flatMap(({ emoji, dids }) => dids.map((did) => `${emoji} ${did}`)).sort();
    return recalled || status === 'failed' ? [] : [decodeEnvelope(text).body, ...emojis].join(' ');
  });

async function play(chance: Chance, log: string[]): Promise<void> {
  const gateway = createGateway();
  const didOf = () => `did:quor:${Buffer.from(chance.bytes(16)).toString('hex')}`;
  const [one, other] = [didOf(), didOf()];
  const all = [
    createPerson('ann', one, other, { chance, gateway }),
    createPerson('bob', other, one, { chance, gateway }),
  ];
  for (const { open } of all) await open();
  for (let i = 10 + chance.below(40); i > 0; i--) {
    const person = chance.pick(all);
    const [, name, step] = chance.pick(DRAWN);
    const tabs = person.tabs.filter((tab) => tab.isStarted());
    if (tabs.length) {
      log.push(`${person.name} ${name}`);
      void step(person, chance.pick(tabs), chance, { all, gateway });
    }
    await sleep(20 + chance.below(580));
  }
  await sleep(5_000);
  for (const { tabs } of all) await tabs[0]!.write();
  // What was lost is called so after a minute.
  for (let i = 0; i < 4; i++) {
    for (const { login } of all) login();
    await sleep(20_000);
  }
  const tabs = all.flatMap((person) => person.tabs);
  await Promise.all(tabs.map(({ failLost }) => failLost()));
  const seen = view(tabs[0]!);
  expect(seen.length).toBeGreaterThan(1);
  for (const tab of tabs) expect(view(tab)).toEqual(seen);
  for (const { page } of tabs) page.isClosed = true;
}

test('two people see the same after any weather', async () => {
  await playSchedules(
    async (chance, log) => {
      // Later than whatever the last ones left behind in this process.
      vi.setSystemTime(Date.now() + 40 * DAY_MS);
      let isOver = false;
      const playing = play(chance, log).finally(() => {
        isOver = true;
      });
      playing.catch(() => 'met below');
      while (!isOver) await vi.advanceTimersByTimeAsync(50);
      await playing;
    },
    () => {},
  );
}, 3_600_000);
