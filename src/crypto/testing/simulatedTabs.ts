/**
 * Simulates browsers with several tabs. Time, locks, channels and storage are simulated, and each answer comes after a
 * random delay, so a seed decides the order of events. The crypto workers and their encryption are real. A tab can be
 * frozen, thawed and closed at any moment.
 */
import { createMemoryKv } from '../../device/testing/memoryKv';
import type { ActionName, Payload, Result } from '../actions';
import { readFailure } from '../CryptoError';
import type { Clock } from '../clock';
import { type CryptoWorkerDeps, createCryptoWorker } from '../cryptoWorker';
import type { Channel } from '../leaderChannel';
import type { Locks } from '../leadership';
import type { Subtle } from '../recordCipher';
import type { CryptoKv, CryptoRecordKey } from '../stateStore';
import '../core/testing/ready';

export type Random = () => number;

/** The Mulberry32 generator: the same seed always gives the same random numbers. */
function seededRandom(seed: number): Random {
  let state = seed | 0;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
}

export type World = ReturnType<typeof createWorld>;

export function createWorld(seed: number, startMs = 1_700_000_000_000) {
  const random = seededRandom(seed);
  let now = startMs;
  let order = 0;
  let ciphering = 0;
  const events: { at: number; order: number; run(): void }[] = [];

  function later(ms: number, run: () => void): () => void {
    const event = { at: now + ms, order: order++, run };
    events.push(event);
    return () => {
      const i = events.indexOf(event);
      if (i >= 0) events.splice(i, 1);
    };
  }

  const counted =
    <A extends unknown[], R>(operation: (...args: A) => Promise<R>) =>
    (...args: A): Promise<R> => {
      ciphering++;
      return operation(...args).finally(() => {
        ciphering--;
      });
    };
  const { subtle } = crypto;
  const countedSubtle = {
    encrypt: counted(subtle.encrypt.bind(subtle)),
    decrypt: counted(subtle.decrypt.bind(subtle)),
    generateKey: counted(subtle.generateKey.bind(subtle) as Subtle['generateKey']),
    importKey: counted(subtle.importKey.bind(subtle) as Subtle['importKey']),
    deriveKey: counted(subtle.deriveKey.bind(subtle)),
  } as unknown as Subtle;

  /** Waits until all code has run that does not wait for the simulated clock. */
  async function settle(): Promise<void> {
    do await new Promise((resolve) => setImmediate(resolve));
    while (ciphering);
  }

  return {
    random,
    later,
    now: () => now,
    subtle: countedSubtle,
    below: (max: number) => Math.floor(random() * max),
    bytes: (length: number) => Uint8Array.from({ length }, () => Math.floor(random() * 256)),
    settle,

    /** Advances the simulated time until `done` returns true, and fails after `limitMs`. */
    async until(done: () => boolean, what: string, limitMs = 120_000): Promise<void> {
      const end = now + limitMs;
      for (;;) {
        await settle();
        if (done()) return;
        events.sort((a, b) => a.at - b.at || a.order - b.order);
        const event = events.shift();
        if (!event || event.at > end) throw new Error(`never happened (seed ${seed}): ${what}`);
        now = Math.max(now, event.at);
        event.run();
      }
    },

    async pass(ms: number): Promise<void> {
      let over = false;
      later(ms, () => {
        over = true;
      });
      await this.until(() => over, `${ms} ms pass`, ms + 1);
    },

    async value<T>(promise: Promise<T>, what = 'an answer'): Promise<T> {
      let outcome: (() => T) | undefined;
      promise.then(
        (value) => {
          outcome = () => value;
        },
        (error) => {
          outcome = () => {
            throw error;
          };
        },
      );
      await this.until(() => outcome !== undefined, what);
      return outcome!();
    },
  };
}

type Neighbour = { hear(message: unknown): void };
type Held = { tab: Neighbour; lose(): void };
type Wanted = { tab: Neighbour; grant(): void };

export type Browser = ReturnType<typeof createBrowser>;
export type Tab = ReturnType<Browser['openTab']>;

export type BrowserOptions = { locks?: 'work' | 'none' | 'never answer' };

/** One person's browser, with the storage and locks that its tabs share. */
export function createBrowser(
  world: World,
  fetch: CryptoWorkerDeps['fetch'],
  { locks: lockService = 'work' }: BrowserOptions = {},
) {
  const kv = createMemoryKv<CryptoRecordKey>();
  const tabs = new Set<Neighbour>();
  let held: Held | null = null;
  let wanted: Wanted[] = [];
  let storageFails = false;

  function grantNext(): void {
    while (!held && wanted.length) wanted.shift()!.grant();
  }

  function openTab() {
    const tabId = `tab-${world.below(1e9)}`;
    let state: 'running' | 'frozen' | 'closed' = 'running';
    let frozen: (() => void)[] = [];
    const channels = new Set<Channel>();
    const answers = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();
    const notices: boolean[] = [];
    let ended = false;
    let requests = 0;

    /**
     * Every event reaches the tab through this function. While the tab is frozen, events wait; once it is closed, they
     * are dropped.
     */
    function enter(run: () => void): void {
      if (state === 'running') run();
      else if (state === 'frozen') frozen.push(run);
    }
    const soon = (run: () => void, ms = world.below(4)) => world.later(ms, () => enter(run));

    const clock: Clock = { now: world.now, after: (ms, run) => soon(run, ms) };

    /**
     * Simulates a storage operation. Its effect and its answer come at different moments, so the tab may be closed in
     * between.
     */
    const stored = <A extends unknown[], R>(operation: (...args: A) => Promise<R>) =>
      function inStorage(...args: A): Promise<R> {
        return new Promise((resolve, reject) => {
          soon(() => {
            const work = storageFails ? Promise.reject(new Error('the disk is full')) : operation(...args);
            work.then(
              (value) => soon(() => resolve(value)),
              (error) => soon(() => reject(error)),
            );
          });
        });
      };
    const tabKv: CryptoKv = {
      get: stored(kv.get),
      getMany: stored(kv.getMany),
      getSmall: stored(kv.getSmall),
      getKeys: stored(kv.getKeys),
      put: stored(kv.put),
      delete: stored(kv.delete),
      update: stored(kv.update) as CryptoKv['update'],
      updateMany: stored(kv.updateMany),
      flush: kv.flush,
    };

    const locks = {
      request(_name: string, how: LockOptions, callback: (lock: Lock | null) => unknown) {
        return new Promise<unknown>((resolve, reject) => {
          if (lockService === 'never answer') return;
          const abort = () => new DOMException('no longer held or wanted', 'AbortError');
          const take = () => {
            const mine: Held = { tab, lose: () => soon(() => reject(abort())) };
            held = mine;
            soon(() => {
              Promise.resolve(callback({ mode: 'exclusive', name: _name }))
                .then(resolve, reject)
                .finally(() => {
                  if (held !== mine) return;
                  held = null;
                  grantNext();
                });
            });
          };
          soon(() => {
            if (how.steal) {
              held?.lose();
              take();
            } else if (!held) take();
            else if (how.ifAvailable) soon(() => resolve(callback(null)));
            else {
              const entry = { tab, grant: take };
              wanted.push(entry);
              how.signal?.addEventListener('abort', () => {
                if (!wanted.includes(entry)) return;
                wanted = wanted.filter((other) => other !== entry);
                reject(abort());
              });
            }
          });
        });
      },
    } as unknown as Locks;

    function openChannel(): Channel {
      let lastAt = 0;
      const channel: Channel & { deliver(data: unknown): void } = {
        onmessage: null,
        close: () => channels.delete(channel),
        postMessage(data) {
          const message = structuredClone(data);
          for (const other of tabs) if (other !== tab) other.hear(message);
        },
        deliver(data) {
          // A broadcast channel delivers messages in the order in which they were sent.
          lastAt = Math.max(lastAt, world.now() + world.below(4));
          soon(
            () => channels.has(channel) && channel.onmessage?.call(channel as never, { data } as MessageEvent),
            lastAt - world.now(),
          );
        },
      };
      channels.add(channel);
      return channel;
    }

    const worker = createCryptoWorker({
      tabId,
      kv: tabKv,
      subtle: world.subtle,
      locks: lockService === 'none' ? null : locks,
      openChannel,
      clock,
      fetch: (...args) =>
        new Promise((resolve, reject) => {
          fetch(...args).then(
            (answer) => soon(() => resolve(answer)),
            (error) => soon(() => reject(error)),
          );
        }),
      randomBytes: world.bytes,
      randomIntBelow: world.below,
      post(message) {
        const data = message as {
          type?: string;
          isLeader?: boolean;
          id: number;
          ok: boolean;
          result: never;
        };
        if (data.type === 'LEADERSHIP') notices.push(data.isLeader!);
        else if (data.type === 'ACCOUNT_ENDED') ended = true;
        else {
          const answer = answers.get(data.id);
          answers.delete(data.id);
          if (data.ok) answer?.resolve(data.result);
          else answer?.reject(readFailure(data));
        }
        tab.onNotice?.();
      },
    });

    const tab = {
      tabId,
      notices,
      /** Called after each message that the page gets from its crypto worker. */
      onNotice: undefined as (() => void) | undefined,
      isLeader: () => state !== 'closed' && notices.at(-1) === true,
      isEnded: () => ended,
      isOpen: () => state !== 'closed',
      /** How many requests of the page the crypto worker has not answered yet. */
      waiting: () => answers.size,
      hear(message: unknown) {
        for (const channel of channels) (channel as Channel & { deliver(data: unknown): void }).deliver(message);
      },
      ask<K extends ActionName>(action: K, payload: Payload<K>): Promise<Result<K>> {
        const id = ++requests;
        return new Promise((resolve, reject) => {
          answers.set(id, { resolve, reject });
          enter(() => void worker.receive({ id, action, payload: structuredClone(payload) }));
        });
      },
      /** Runs code of the simulated page a moment later, unless the tab was closed. */
      soon,
      freeze() {
        if (state === 'running') state = 'frozen';
      },
      thaw() {
        if (state !== 'frozen') return;
        state = 'running';
        const waiting = frozen;
        frozen = [];
        for (const [i, run] of waiting.entries()) soon(run, i);
      },
      close() {
        state = 'closed';
        tabs.delete(tab);
        wanted = wanted.filter((entry) => entry.tab !== tab);
        if (held?.tab === tab) {
          held = null;
          grantNext();
        }
      },
    };
    tabs.add(tab);
    return tab;
  }

  return {
    kv,
    openTab,
    failStorage(fails: boolean) {
      storageFails = fails;
    },
  };
}
