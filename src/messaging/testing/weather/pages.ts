/**
 * Simulated browser pages for tests in Node. Each page has its own clock, window events and timers, and shares the storage, channels and
 * locks of its device. An `AsyncLocalStorage` tells in which page code runs: callbacks and promises stay in the page that started them.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { afterEach, beforeEach, vi } from 'vitest';
import { memoryStorage } from '../../../device/testing/stubPage';
import type * as Clock from '../../../foundation/clock';

/** The moment at which simulated time begins: the morning of 2026-01-01. */
const SIMULATED_START_TIME = 1_767_254_400_000;

export type Page = {
  device: Device;
  clock: Clock.SharedClock;
  events: EventTarget;
  /** True once the page is closed. Its timers don't fire any more, and requests that it has made get no answer. */
  isClosed: boolean;
};
export type Device = ReturnType<typeof createDevice>;

const pages = new AsyncLocalStorage<Page | undefined>();
const here = (): Page => pages.getStore()!;

/** Runs code of the gateway or the network, which goes on when the page closes. */
export const outsidePages = <R>(work: () => R): R => pages.run(undefined, work);
export const inPage = <R>(page: Page, work: () => R): R => pages.run(page, work);
/** Waits for `answer`. If the page was closed meanwhile, this never ends, so that the page's code stops there. */
export const whileOpen = async <R>(page: Page, answer: Promise<R>): Promise<R> => {
  const value = await answer;
  return page.isClosed ? new Promise<never>(() => {}) : value;
};

class Channel {
  onmessage: ((event: { data: unknown }) => void) | null = null;
  private readonly page = here();
  private readonly all: Set<Channel>;
  constructor(name: string) {
    const { channels } = this.page.device;
    this.all = channels.get(name) ?? new Set();
    channels.set(name, this.all.add(this));
  }
  postMessage(message: unknown) {
    if (this.page.isClosed) return;
    const data = structuredClone(message);
    const hear = (other: Channel) => this.all.has(other) && other.onmessage?.({ data });
    for (const other of this.all) if (other !== this) inPage(other.page, () => setTimeout(hear, 2, other));
  }
  close() {
    this.all.delete(this);
  }
}

/** Simulates `navigator.locks`: a lock passes to the next page in the queue when its owner releases it or closes. */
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
    async request(name: string, ...given: unknown[]) {
      const [page, work] = [here(), given.at(-1) as (lock: object | null) => Promise<unknown>];
      if (page.isClosed) return new Promise(() => {});
      const lock = locks.get(name) ?? { waiting: [] };
      locks.set(name, lock);
      if (lock.owner && (given[0] as { ifAvailable?: boolean }).ifAvailable) return work(null);
      if (lock.owner) await new Promise<void>((begin) => lock.waiting.push({ page, begin }));
      lock.owner = page;
      return work({}).finally(() => release(lock));
    },
    closed(page: Page) {
      for (const lock of locks.values()) if (lock.owner === page) release(lock);
    },
  };
}

export const createDevice = () => ({
  storage: memoryStorage(),
  channels: new Map<string, Set<Channel>>(),
  locks: createLocks(),
  pages: new Set<Page>(),
  /** How far the device's clock is ahead of the true time. */
  aheadMs: 0,
});

let createClock: typeof Clock.createSharedClock;
/**
 * Replaces the module `foundation/clock`, which has one clock for its page. Here many pages share the module, so each call uses the clock
 * of the page in which it is made.
 */
export function clockOfPage({ createSharedClock, ...others }: typeof Clock): Partial<typeof Clock> {
  createClock = createSharedClock;
  const sharedClock = new Proxy({} as Clock.SharedClock, {
    get:
      (_, name: keyof Clock.SharedClock) =>
      (...given: never[]) =>
        (here().clock[name] as (...given: never[]) => unknown)(...given),
  });
  const sharedNow = () => here().clock.now();
  const laterThan = (former = 0) => Math.max(sharedNow(), former + 1);
  return { ...others, createSharedClock, sharedClock, sharedNow, laterThan };
}

export function openPage(device: Device): Page {
  const page = { device, clock: createClock(), events: new EventTarget(), isClosed: false };
  device.pages.add(page);
  return page;
}
export function closePage(page: Page): void {
  page.isClosed = true;
  page.device.pages.delete(page);
  page.device.locks.closed(page);
}

/** Changes local storage, and tells the device's other pages by a `storage` event. */
function changeStorage(key: string, change: (storage: Storage) => void) {
  const { device, isClosed } = here();
  if (isClosed) return;
  const before = device.storage.getItem(key);
  change(device.storage);
  if (device.storage.getItem(key) === before) return;
  const tell = (page: Page) => page.events.dispatchEvent(Object.assign(new Event('storage'), { key }));
  for (const page of device.pages) if (page !== here()) inPage(page, () => setTimeout(tell, 2, page));
}

/**
 * Starts simulated time. It always begins at the same moment, so that a single random simulation can be repeated with the same result.
 * Timers run in the page that set them, and end with it.
 */
export function beginTime(): void {
  vi.useRealTimers();
  vi.useFakeTimers({ now: SIMULATED_START_TIME });
  for (const name of ['setTimeout', 'setInterval'] as const) {
    const begin = globalThis[name];
    const beginHere = (run: (...given: unknown[]) => void, ms = 0, ...given: unknown[]) => {
      const page = pages.getStore();
      const runHere = () => pages.run(page, () => (page?.isClosed ? clearInterval(timer) : run(...given)));
      // Wait for at least 1 ms, as Node does. Vitest's timers do so only if they are set while another timer runs. So a timer that was set
      // just after that one would run before it, and frames of a connection would arrive in the wrong order.
      const timer: NodeJS.Timeout = begin(runHere, Math.max(1, ms));
      return timer;
    };
    // Keep the properties by which the test framework restores the real timers.
    globalThis[name] = Object.assign(beginHere, begin) as typeof setTimeout;
  }
  const { now } = Date;
  Date.now = () => now() + (pages.getStore()?.device.aheadMs ?? 0);
}

/** Replaces the globals that pages use, for all tests of a file. */
export function stubPages(): void {
  beforeEach(() => {
    const storage = () => here().device.storage;
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => storage().getItem(key),
      setItem: (key: string, value: string) => changeStorage(key, (storage) => storage.setItem(key, value)),
      removeItem: (key: string) => changeStorage(key, (storage) => storage.removeItem(key)),
      key: (index: number) => storage().key(index),
      get length() {
        return storage().length;
      },
    });
    const events = Object.fromEntries(
      (['addEventListener', 'removeEventListener', 'dispatchEvent'] as const).map((name) => [
        name,
        // Timers that another test file has left behind run outside all simulated pages, so their events are ignored.
        (...given: unknown[]) =>
          (pages.getStore()?.events[name] as ((...given: unknown[]) => unknown) | undefined)?.(...given),
      ]),
    );
    for (const [name, value] of Object.entries(events)) vi.stubGlobal(name, value);
    vi.stubGlobal('window', events);
    vi.stubGlobal('document', { hidden: false, ...events });
    vi.stubGlobal('location', new URL('https://halvex.example/'));
    vi.stubGlobal('BroadcastChannel', Channel);
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
}
