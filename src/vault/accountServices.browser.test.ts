import { afterEach, beforeEach, expect, test } from 'vitest';
import { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import { findStoredAccount } from '../crypto/findStoredAccount';
import { closeIdbConnections, deleteIdbDatabase } from '../device/idb';
import { kv } from '../device/kv';
import { SIGN_OUT_DATABASES } from '../device/persistedNames';
import { privateFiles } from '../device/privateFiles';
import type { AppState, Services } from '../foundation/app';
import { createStore } from '../foundation/app';
import type { Did } from '../foundation/records';
import { createAccountPort } from '../messaging/contacts/accountPort';
import { emptyMessagingState } from '../messaging/state';
import { createContactStore } from '../messaging/stored/contactStore';
import { createHistoryStore } from '../messaging/stored/historyStore';
import { ProfileStore } from '../messaging/stored/profileStore';
import { createAccountServices } from './accountServices';
import { deriveDid, deriveKeys, generate12Words } from './seedDerivation';

const bob = { did: `did:quor:${'b'.repeat(32)}`, name: 'Bob', avatarEmoji: '🐻' };
const clients: CryptoWorkerClient[] = [];

/** Opens a page of the app on which the account with this DID is signed in. Without a DID, nobody is signed in. */
function openPage(session: { did?: Did } = {}) {
  const contactStore = createContactStore({ kv });
  const historyStore = createHistoryStore({ kv, contactStore, now: Date.now });
  const quorIdService = {
    registerQuorId: () => true,
    askForHandle: async () => null,
  } as unknown as Services['quorIdService'];
  const services = { contactStore, quorIdService, profileStore: ProfileStore } as Services;
  const events: string[] = [];
  const account = createAccountServices({
    port: createAccountPort({ store: createStore(emptyMessagingState as AppState), services }),
    restoreHistory: async () => ({ messages: 0, contacts: 0 }),
    running: () => (session.did ? { did: session.did, exportPrivateKey: async () => '' } : null),
    findHandle: async () => 'found',
    findKeys: () => findStoredAccount(location.origin),
    mayReplace: async () => true,
    mayGiveUpPeople: async () => false,
    tellOldPeople() {},
    tellTooManyPeople() {},
    isInUse: () => true,
    async stopSession() {
      events.push('stopped');
      return () => events.push('resumed');
    },
    resetStores: historyStore.clearAll,
    checkAvailability: async () => ({ available: true, reason: 'available' }),
  });
  return { ...account, historyStore, events };
}

/** Starts the crypto worker with the stored account, as the app does at each start. */
async function startClient(): Promise<CryptoWorkerClient> {
  const client = new CryptoWorkerClient();
  clients.push(client);
  await client.init(location.origin, undefined, undefined, { requireStored: true });
  return client;
}

const addFriend = async ({ historyStore }: ReturnType<typeof openPage>) => {
  await historyStore.loadContacts();
  await historyStore.saveContacts([bob]);
};

async function clearDevice() {
  for (const client of clients.splice(0)) client.terminate();
  closeIdbConnections();
  await Promise.all(SIGN_OUT_DATABASES.map((name) => deleteIdbDatabase(name)));
  localStorage.clear();
}
beforeEach(clearDevice);
afterEach(clearDevice);

/** Creates an account and returns its recovery phrase. */
async function createAnn({ gateActions }: ReturnType<typeof openPage>): Promise<string> {
  const passwords = { password: 'secret', confirmPassword: 'secret' };
  const made = await gateActions.createAccount({ ...passwords, quorId: 'ann', nickname: 'Ann' });
  if (!('data' in made)) throw new Error(made.error ?? '');
  return made.data.mnemonic;
}

test('signing out deletes everything but the vault and settings in all tabs, and the password restores the account and its friends', async () => {
  const page = openPage();
  const mnemonic = await createAnn(page);
  const client = await startClient();
  expect(client.identity?.did).toBe(await deriveDid(mnemonic));
  await addFriend(page);
  sessionStorage.setItem('halvex_app_unlock_v1', '1');
  localStorage.setItem('halvex_locale_v1', 'en');
  localStorage.setItem('halvex_daemon_tokens_v9', '{}');
  expect(await privateFiles('media-cache').write('photo', new Blob(['bytes']))).toBe(true);

  const otherTab = await startClient();
  const told = new Promise<Promise<void>>((resolve) => otherTab.onAccountEnded(resolve));
  await page.signOutWipe({ cryptoClient: client });
  await await told;
  expect(page.events).toEqual(['stopped', 'stopped']);
  expect(Object.keys(localStorage).sort()).toEqual(['halvex_locale_v1', 'halvex_vault_v2']);
  expect(sessionStorage).toHaveLength(0);
  expect((await indexedDB.databases()).filter(({ name }) => /halvex|keyval/.test(name ?? ''))).toEqual([]);
  for await (const name of (await navigator.storage.getDirectory()).keys()) throw new Error(`${name} is left`);
  await expect(startClient()).rejects.toThrow('CRYPTO_STORED_IDENTITY_MISSING');

  const reloaded = openPage();
  expect(reloaded.accountVault.isUnlocked()).toBe(false);
  expect(await reloaded.gateActions.unlock('secret')).toMatchObject({ data: { mnemonic } });
  expect(await reloaded.historyStore.loadContacts()).toMatchObject([bob]);
  reloaded.accountVault.lock();
});

test('installing another account by its private key replaces the account and the vault on this device', async () => {
  const old = openPage();
  await createAnn(old);
  await addFriend(old);
  const { identity } = await startClient();

  const phrase = generate12Words();
  const { quorSeedHex } = await deriveKeys(phrase);
  const page = openPage({ did: identity?.did });
  const payload = { legacyKeyHex: quorSeedHex, nickname: 'Cal', contacts: [{ ...bob, name: 'Bobby' }] };
  await expect(page.accountMigration.applyMigration({ payload, vaultPassphrase: '12345 ' })).rejects.toThrow();
  expect(page.events).toEqual([]);
  const result = await page.accountMigration.applyMigration({ payload, vaultPassphrase: 'another' });
  expect(result).toEqual({ targetDid: await deriveDid(phrase), sameDid: false, restoredContacts: 1 });
  expect(await page.historyStore.loadContacts()).toMatchObject([{ ...bob, name: 'Bobby' }]);
  expect(await page.accountVault.revealMnemonic('another')).toBe(quorSeedHex);
  expect((await startClient()).identity?.did).toBe(result?.targetDid);
});

test('installing the same account again by its private key keeps its friends and the recovery phrase', async () => {
  const page = openPage();
  const mnemonic = await createAnn(page);
  await addFriend(page);
  const payload = { legacyKeyHex: (await deriveKeys(mnemonic)).quorSeedHex };
  const running = openPage({ did: await deriveDid(mnemonic) });
  await running.accountMigration.applyMigration({ payload, vaultPassphrase: 'another' });
  expect(await running.accountVault.revealMnemonic('secret')).toBe(mnemonic);
  expect(await running.historyStore.loadContacts()).toMatchObject([bob]);
});

test('if the browser lost the vault, the account is recognised by its encryption keys and keeps its friends', async () => {
  const page = openPage();
  const mnemonic = await createAnn(page);
  await addFriend(page);
  localStorage.clear();
  const gate = openPage();
  const account = { secret: mnemonic, quorId: 'ann', password: 'another' };
  expect(await gate.installAccount(account)).toMatchObject({ sameDid: true });
  expect(gate.events).toEqual([]);
  expect(await gate.historyStore.loadContacts()).toMatchObject([bob]);
  expect((await startClient()).identity?.did).toBe(await deriveDid(mnemonic));
});
