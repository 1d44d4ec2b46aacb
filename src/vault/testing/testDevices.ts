import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest';
import { type Gateway, startGateway } from '../../../server/gateway';
import { openTestSocket } from '../../../server/testing/testClient';
import { identityFromSeed, signLogin } from '../../crypto/core/identity';
import { seedFromText } from '../../crypto/core/seed';
import type { Kv } from '../../device/kv';
import { LOCAL_STORAGE_KEYS, type LocalKey } from '../../device/persistedNames';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { memoryStorage } from '../../device/testing/stubPage';
import { toHex } from '../../foundation/bytes';
import { saveDaemonToken } from '../../foundation/daemonTokens';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { resolvePublicOrigin } from '../../foundation/origin';
import type { Contact, Did } from '../../foundation/records';
import { onWindowEvent } from '../../foundation/windowEvents';
import { createAccountPort } from '../../messaging/contacts/accountPort';
import { storedBlocklist } from '../../messaging/contacts/blocklist';
import { createQuorIdService } from '../../messaging/contacts/quorIdService';
import { createContactStore } from '../../messaging/stored/contactStore';
import { ProfileStore } from '../../messaging/stored/profileStore';
import { messagingStore } from '../../messaging/testing/fixtures';
import { type AccountHost, createAccountServices } from '../accountServices';
import { deriveDidFromSeedHex } from '../seedDerivation';

const TEST_CHAT_STORAGE_KEY = 'halvex_history_v1:test';

/**
 * A test device whose storage survives when its page closes. A page can be closed before any of its writes. All devices share one process,
 * so use only the device that was started last.
 */
function createTestDevice(origin: string) {
  const disk = { local: memoryStorage(), app: createMemoryKv(), keys: '' };
  let page = { writesLeft: Number.POSITIVE_INFINITY, writes: 0 };

  /** The code of a closed page continues to run in the test, but its writes have no effect. */
  const mayWrite = (from: typeof page) => {
    from.writes++;
    return from.writesLeft-- > 0;
  };
  const isDead = (from: typeof page) => from.writesLeft < 0;

  function localStorageOf(own: typeof page): Storage {
    const { local } = disk;
    return {
      get length() {
        return local.length;
      },
      key: (index) => local.key(index),
      getItem: (key) => local.getItem(key),
      setItem: (key, value) => void (local.getItem(key) !== value && mayWrite(own) && local.setItem(key, value)),
      removeItem: (key) => void (local.getItem(key) !== null && mayWrite(own) && local.removeItem(key)),
      clear: () => void (local.length && mayWrite(own) && local.clear()),
    };
  }

  function kvOf(own: typeof page): Kv {
    const { app } = disk;
    const updateMany: Kv['updateMany'] = (selection, change) =>
      app.updateMany(selection, (stored) => {
        const changes = [...change(stored)];
        return changes.some(([, value]) => value !== undefined) && mayWrite(own) ? changes : [];
      });
    return {
      ...app,
      updateMany,
      put: (key, value) => updateMany([], () => [[key, value]]),
      delete: (selection) => (mayWrite(own) ? app.delete(selection) : Promise.resolve()),
      async update(key, change) {
        let next!: ReturnType<typeof change>;
        await updateMany([key], (stored) => {
          next = change(stored.get(key) ?? null);
          return [[key, next]];
        });
        return next;
      },
    };
  }

  const deleteDatabase = (own: typeof page) => (name: string) => {
    const request = { onsuccess: () => {} };
    const isApp = name === 'halvex-app-v1';
    setImmediate(async () => {
      const isFull = isApp
        ? (await disk.app.getMany({ prefix: 'halvex_' as never })).size
        : name === 'halvex-crypto-v2' && disk.keys;
      if (isFull && mayWrite(own)) {
        if (isApp) await disk.app.delete({ prefix: 'halvex_' as never });
        else disk.keys = '';
      }
      request.onsuccess();
    });
    return request;
  };

  /** Opens a page on the storage that earlier pages left. The page can write `writesLeft` more times, and closes before the next write. */
  async function start(writesLeft = Number.POSITIVE_INFINITY, host: Partial<AccountHost> = {}) {
    const own = { writesLeft: Number.POSITIVE_INFINITY, writes: 0 };
    page = own;
    vi.stubGlobal('location', new URL(origin));
    vi.stubGlobal('localStorage', localStorageOf(own));
    vi.stubGlobal('sessionStorage', memoryStorage());
    vi.stubGlobal('indexedDB', { deleteDatabase: deleteDatabase(own) });
    vi.stubGlobal('navigator', {});
    const events = new EventTarget();
    for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
      vi.stubGlobal(name, events[name].bind(events));

    const kv = kvOf(own);
    const contactStore = createContactStore({ kv, now: () => Date.now() });
    const directory = createQuorIdService({ fetch: (...request) => fetchWithTimeout(...request) });
    const quorIdService = { registerQuorId: () => true, askForHandle: directory.askForHandle };
    const services = { contactStore, profileStore: ProfileStore, quorIdService };
    let session: { did: Did; exportPrivateKey(): Promise<string> } | null = null;
    const open = (seedHex: string) => {
      session = seedHex ? { did: deriveDidFromSeedHex(seedHex), exportPrivateKey: async () => seedHex } : null;
    };
    const account = createAccountServices({
      port: createAccountPort({ store: messagingStore({ storedStateLoaded: false }), services: services as never }),
      running: () => session,
      async stopSession() {
        const former = session;
        session = null;
        return () => {
          session = former;
        };
      },
      resetStores: async () => contactStore.forget(),
      mayReplace: async () => true,
      findHandle: async () => 'found',
      async findKeys() {
        if (!disk.keys) throw new Error('There are none');
        return deriveDidFromSeedHex(disk.keys);
      },
      restoreHistory: async () => ({ messages: 0, contacts: 0 }),
      mayGiveUpPeople: async () => false,
      tellOldPeople() {},
      tellTooManyPeople() {},
      isInUse: () => true,
      checkAvailability: async () => ({ available: true, reason: 'available' }),
      fetch: async (...request) => {
        if (isDead(own)) throw new TypeError('The page is gone');
        return fetchWithTimeout(...request);
      },
      startCrypto: () => ({
        init: async (_httpBase, _nickname, seedHex = '') => {
          if (disk.keys !== seedHex && mayWrite(own)) disk.keys = seedHex;
          return {} as never;
        },
        terminate() {},
      }),
      ...host,
    });

    const { accountVault } = account;
    if (accountVault.hasRemnants()) await account.finishSignOut();
    else if (accountVault.hasVault()) open(disk.keys);
    own.writes = 0;
    own.writesLeft = writesLeft;

    return {
      ...account,
      contactStore,
      did: () => session?.did ?? null,
      writes: () => own.writes,
      isDead: () => isDead(own),

      /** Starts the signed-in app, as happens after the sign-in screen. */
      enter: () => open(disk.keys),
      async unlock(password: string) {
        const made = new Promise<void>((resolve) => {
          const stop = onWindowEvent('halvex:vault:copy-made', () => {
            stop();
            resolve();
          });
        });
        await accountVault.unlockVault(password);
        if (!accountVault.lacksOwnPassword()) await made;
        open(disk.keys);
      },
      signOut: () => account.signOutWipe({ cryptoClient: session ?? undefined }),
      erase: () => account.signOutWipe({ wipeVault: true }),

      /** Logs in at the gateway and syncs the contact list and the recovery phrase with it. */
      async online(): Promise<boolean> {
        if (!session) return false;
        const identity = identityFromSeed(seedFromText(await session.exportPrivateKey()));
        const line = openTestSocket(resolvePublicOrigin());
        const { challenge, gateway_did, ts } = await line.next('AUTH_CHALLENGE');
        const signature = signLogin(identity, challenge, gateway_did, ts);
        const identity_key = toHex(identity.signing.public);
        line.send({ action: 'Auth', data: { did: identity.did, identity_key, signature, ts } });
        const { daemon_token } = await line.next('AUTH_OK');
        saveDaemonToken(identity.did, daemon_token ?? '');
        line.socket.close();
        await line.closed;
        return account.accountCopy.sync();
      },

      /** Publishes the handle in the directory, as the app does after each login. */
      publish: (quorId: string) => directory.publishToGateway(quorId, session!.did, quorId, ''),

      friends: async () => (await contactStore.loadContacts()).map(({ name }) => name).sort(),
      blocked: () => storedBlocklist.load().map(({ name }) => name),
      async setFriends(change: (all: readonly Contact[]) => readonly Contact[]) {
        await contactStore.saveContacts(change(await contactStore.loadContacts()));
      },
      chat: () => kv.put(TEST_CHAT_STORAGE_KEY as never, 'words'),
    };
  }

  return {
    start,
    /** Names of all stored data except the vault and the settings that survive signing out. */
    async remnants(): Promise<string[]> {
      const records = await disk.app.getMany({ prefix: 'halvex_' as never });
      const local = Array.from({ length: disk.local.length }, (_, i) => disk.local.key(i)!);
      const kept = (key: string) => key === 'halvex_vault_v2' || LOCAL_STORAGE_KEYS[key as LocalKey]?.[1] === 'keep';
      return [...records.keys(), ...local.filter((key) => !kept(key)), ...(disk.keys ? ['keys'] : [])];
    },
  };
}

export type Page = Awaited<ReturnType<ReturnType<typeof createTestDevice>['start']>>;

/** Starts one gateway for all tests of a file, and creates test devices that use it. Call it once per file. */
export function setUpTestDevices() {
  let gateway: Gateway;
  beforeAll(async () => {
    gateway = await startGateway({ lookupsPerMinute: 100_000 });
  });
  afterAll(() => gateway.stop());
  beforeEach(weakenPasswords);
  afterEach(() => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  return { gateway: () => gateway, newDevice: () => createTestDevice(gateway.origin) };
}

/** Password hashing is slow on purpose. These tests hash thousands of passwords, so they use a single round. */
function weakenPasswords(): void {
  const derive = crypto.subtle.deriveBits.bind(crypto.subtle);
  vi.spyOn(crypto.subtle, 'deriveBits').mockImplementation((algorithm, key, length) =>
    derive(
      typeof algorithm === 'object' && 'iterations' in algorithm ? { ...algorithm, iterations: 1 } : algorithm,
      key,
      length!,
    ),
  );
}
