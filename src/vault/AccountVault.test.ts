import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type Gateway, startGateway } from '../../server/gateway';
import { createFakeNativeBridge } from '../device/testing/fakeNativeBridge';
import { saveDaemonToken } from '../foundation/daemonTokens';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import { createAccountVault } from './AccountVault';
import { createBiometricKeystoreBridge } from './BiometricKeystoreBridge';
import { fetchCloudCopy, uploadCloudCopy } from './cloudCopy';
import { writePinBridge } from './pinBridge';
import { deriveDid, deriveKeys, generate12Words } from './seedDerivation';
import { createFakePort, stubVaultPage } from './testing/fakeHost';

const MINUTE = 60_000;
const bob = { did: `did:quor:${'b'.repeat(32)}`, name: 'Bob', avatarEmoji: '🐻' };
const eve = { did: `did:quor:${'e'.repeat(32)}`, name: 'Eve', avatarEmoji: '🦊' };

let gateway: Gateway;
beforeAll(async () => {
  gateway = await startGateway();
});
afterAll(() => gateway.stop());
beforeEach(() => stubVaultPage(gateway.origin));
afterEach(() => vi.unstubAllGlobals());

let people = 0;
const newHandle = () => `person_${++people}`;
const copyOf = (quorId: string, password = 'secret') => fetchCloudCopy({ httpBase: gateway.origin }, quorId, password);

/** A vault on this device. Its clock moves by hand, and every request can be cut. */
function createDevice() {
  const { port, device } = createFakePort();
  const clock = { ms: 1_700_000_000_000 };
  const network = { isUp: true, answer: null as Response | null, requests: 0, onRequest: () => {} };
  const vault = createAccountVault({
    port,
    now: () => clock.ms,
    async fetch(...args) {
      network.requests++;
      network.onRequest();
      if (!network.isUp) throw new TypeError('offline');
      return network.answer ?? fetchWithTimeout(...args);
    },
  });
  return { vault, device, clock, network };
}

test('the record keeps everything under the password, and nothing else tells it', async () => {
  const { vault, device } = createDevice();
  const phrase = generate12Words();
  const data = await vault.createAndLockVault(phrase, '@Ann_1', ' ', ' secret ');
  const keys = await deriveKeys(phrase);
  expect(data).toEqual({ mnemonic: phrase, quorId: 'ann_1', nickname: 'ann_1', ...keys, createdAt: 1_700_000_000_000 });
  expect(device).toMatchObject({ handles: { ann_1: await deriveDid(phrase) }, profile: { nickname: 'ann_1' } });
  const stored = localStorage.getItem('halvex_vault_v2') ?? '';
  expect(Object.keys(JSON.parse(stored))).toEqual([
    'version',
    'saltHex',
    'ivHex',
    'ciphertextHex',
    'evmAddressHint',
    'quorIdHint',
    'nicknameHint',
    'createdAt',
  ]);
  expect(stored).not.toContain(keys.quorSeedHex.slice(2));

  vault.lock();
  expect([vault.hasVault(), vault.isUnlocked(), vault.getUnlockedData()]).toEqual([true, false, null]);
  expect(vault.getVaultHints()).toEqual({ quorId: 'ann_1', nickname: 'ann_1', evmAddress: keys.evmAddress });
  await expect(vault.unlockVault('Secret')).rejects.toThrow('Incorrect password');
  expect(await vault.unlockVault('secret  ')).toEqual(data);
  expect(await vault.revealMnemonic('secret')).toBe(phrase);

  // A new name comes back with the account, and reaches the gateway's copy.
  vault.lock();
  vault.rename('Ann Lee');
  expect(await vault.unlockVault('secret')).toEqual({ ...data, nickname: 'Ann Lee' });
  vault.rename('Ann');
  expect(await vault.syncCloudVault()).toBe(true);
  expect(await copyOf('ann_1')).toMatchObject({ nickname: 'Ann' });

  localStorage.setItem('halvex_vault_v2', stored.replace('"version":2', '"version":1'));
  expect(vault.hasVault()).toBe(false);
  await expect(vault.unlockVault('secret')).rejects.toThrow('Unsupported vault version');
  vault.wipeVault();
  await expect(vault.unlockVault('secret')).rejects.toThrow('No vault found');
});

test('a weak password or a broken phrase changes nothing', async () => {
  const { vault } = createDevice();
  await expect(vault.createAndLockVault(generate12Words(), 'ann', 'Ann', ' 12345 ')).rejects.toThrow('6 characters');
  await expect(vault.createAndLockVault('no phrase', 'ann', 'Ann', 'secret')).rejects.toThrow();
  expect(localStorage).toHaveLength(0);
});

test('what older versions left open is gone once the page has loaded', () => {
  localStorage.setItem('halvex_device_secret_seed_v1', 'seed');
  sessionStorage.setItem('halvex_unlocked_session_v2', 'phrase');
  createDevice();
  expect([localStorage.length, sessionStorage.length]).toEqual([0, 0]);
});

test('an account without a phrase shows its private key, and is not copied to the gateway', async () => {
  const { vault, network } = createDevice();
  const { quorSeedHex } = await deriveKeys(generate12Words());
  await vault.createAndLockVault(quorSeedHex.slice(2), 'ann', 'Ann', 'secret');
  expect(await vault.revealMnemonic('secret')).toBe(quorSeedHex);
  expect(await vault.syncCloudVault()).toBe(false);
  expect(network.requests).toBe(0);
});

test('15 quiet minutes lock it, by the clock and not by the timer', async () => {
  const { vault, clock } = createDevice();
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'secret');
  clock.ms += 14 * MINUTE;
  dispatchEvent(new Event('keydown'));
  clock.ms += 14 * MINUTE;
  const data = vault.getUnlockedData();
  clock.ms += 15 * MINUTE;
  dispatchEvent(new Event('pointerdown'));
  expect([vault.isUnlocked(), vault.getUnlockedData(), vault.hasVault()]).toEqual([false, null, true]);
  // Who asked before keeps what they got.
  expect(data?.quorSeedHex).toMatch(/^0x[0-9a-f]{64}$/);

  await vault.unlockVault('secret');
  vault.setAutoLockTimeout(0);
  clock.ms += 1_000 * MINUTE;
  expect(vault.isUnlocked()).toBe(true);
  vault.lock();
});

test('a password of 6 digits is the PIN too; another PIN opens the vault through its bridge', async () => {
  const { vault } = createDevice();
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', '135790');
  expect(localStorage.getItem('halvex_vault_pin_bridge_v1')).toBeTruthy();
  expect(localStorage.getItem('quor_payment_pin_hash_v1')).toHaveLength(64);
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'a new password');
  expect(localStorage.getItem('halvex_vault_pin_bridge_v1')).toBe(null);

  localStorage.clear();
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'secret');
  expect(localStorage).toHaveLength(1);
  await writePinBridge('secret', '135790');
  vault.lock();
  await expect(vault.unlockWithPinOrPassword('135791')).rejects.toThrow('Incorrect password');
  expect(await vault.unlockWithPinOrPassword(' 135790 ')).toMatchObject({ quorId: 'ann' });
  vault.lock();
});

test("the phone's biometrics give the password back", async () => {
  const answers = {
    'BiometricKeystore.sealSecret': { ok: true },
    'BiometricKeystore.unsealSecret': { secret: 'secret' },
  };
  const biometrics = createBiometricKeystoreBridge(createFakeNativeBridge(answers));
  const vault = createAccountVault({ port: createFakePort().port, biometrics });
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'secret');
  expect(vault.hasBiometricBridge()).toBe(false);
  await vault.saveBiometricBridge('secret');
  expect(vault.hasBiometricBridge()).toBe(true);
  vault.lock();
  expect(await vault.unlockWithBiometric()).toMatchObject({ quorId: 'ann' });
  vault.wipeVault();
  expect(vault.hasBiometricBridge()).toBe(false);
  await expect(createDevice().vault.unlockWithBiometric()).rejects.toThrow('please enter your master password');
});

test("the gateway's copy opens with handle and password, and follows the contacts", async () => {
  const { vault, device } = createDevice();
  const [phrase, handle] = [generate12Words(), newHandle()];
  expect(await copyOf(handle)).toBe('none');
  await vault.createAndLockVault(phrase, handle, 'Ann', 'secret');
  expect(await vault.syncCloudVault()).toBe(true);
  expect(await copyOf(` @${handle.toUpperCase()}`)).toMatchObject({
    mnemonic: phrase,
    quorId: handle,
    nickname: 'Ann',
  });
  expect(await copyOf(handle, 'secret2')).toBe('wrong password');

  device.contacts = [bob];
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  dispatchWindowEvent('halvex:contacts:saved');
  vi.advanceTimersByTime(1_000);
  dispatchWindowEvent('halvex:contacts:saved');
  vi.advanceTimersByTime(1_500);
  vi.useRealTimers();
  // Uploads run one after the other, so this one ends after the one that the event began.
  await vault.syncCloudVault();
  expect(await copyOf(handle)).toMatchObject({ contacts: [bob] });
  vault.lock();
  expect(await vault.syncCloudVault()).toBe(false);
});

test('a lock in the middle of an upload leaves the copy whole', async () => {
  const { vault, network } = createDevice();
  const [phrase, handle] = [generate12Words(), newHandle()];
  await vault.createAndLockVault(phrase, handle, 'Ann', 'secret');
  network.onRequest = () => vault.lock();
  expect(await vault.syncCloudVault()).toBe(true);
  expect(await copyOf(handle)).toMatchObject({ mnemonic: phrase });
});

/** An account whose copy at the gateway holds a friend, on a device that signed out since. */
async function signedOut() {
  const made = createDevice();
  const [phrase, handle] = [generate12Words(), newHandle()];
  const { quorSeedHex } = await made.vault.createAndLockVault(phrase, handle, 'Ann', 'secret');
  made.device.contacts = [bob];
  await made.vault.syncCloudVault();
  made.vault.lock();
  made.device.contacts = null;
  return { ...made, handle, quorSeedHex };
}

test('the first unlock after signing out brings back the friends that were left in the vault', async () => {
  const { vault, device, network, handle, quorSeedHex } = await signedOut();
  device.contacts = [bob, eve];
  await vault.keepContacts(quorSeedHex);
  device.contacts = null;
  network.isUp = false;
  await vault.unlockVault('secret');
  expect(device.contacts).toEqual([bob, eve]);
  network.isUp = true;
  await vault.syncCloudVault();
  expect(await copyOf(handle)).toMatchObject({ contacts: [bob, eve] });

  // They are brought back once: friends removed since stay away.
  device.contacts = null;
  await vault.unlockVault('secret');
  expect(device.contacts).toEqual([bob, eve]);
  expect(JSON.parse(localStorage.getItem('halvex_vault_v2') ?? '')).not.toHaveProperty('keptContacts');
  vault.lock();
});

test("without those the gateway's copy brings them, and is not replaced before it did", async () => {
  const { vault, device, network, handle } = await signedOut();
  network.isUp = false;
  await vault.unlockVault('secret');
  expect(device.contacts).toBe(null);
  // The session goes on, with a list of its own.
  device.contacts = [eve];
  expect(await vault.syncCloudVault()).toBe(false);
  network.isUp = true;
  network.answer = new Response('<h1>Welcome to our hotel</h1>');
  expect(await vault.syncCloudVault()).toBe(false);
  network.answer = null;
  await vault.syncCloudVault();
  expect(device.contacts).toEqual([bob, eve]);
  expect(await copyOf(handle)).toMatchObject({ contacts: [bob, eve] });
  vault.lock();
});

test('a list that was emptied is uploaded empty, one that another tab just cleared is not', async () => {
  const { vault, device, handle } = await signedOut();
  device.contacts = [];
  await vault.unlockVault('secret');
  device.contacts = null;
  expect(await vault.syncCloudVault()).toBe(false);
  device.contacts = [];
  expect(await vault.syncCloudVault()).toBe(true);
  expect(await copyOf(handle)).not.toHaveProperty('contacts.0');
  vault.lock();
});

test('a copy that was refused for want of a login goes up again after it', async () => {
  const { vault, network } = createDevice();
  network.isUp = false;
  await vault.createAndLockVault(generate12Words(), newHandle(), 'Ann', 'secret');
  expect(await vault.syncCloudVault()).toBe(false);
  network.isUp = true;
  const before = network.requests;
  saveDaemonToken('did:quor:a', 'token');
  await vi.waitFor(() => expect(network.requests).toBe(before + 1), 30_000);
  vault.lock();
});

test('a script can make an account that a device then restores', async () => {
  const mnemonic = generate12Words();
  const { quorSeedHex } = await deriveKeys(mnemonic);
  const account = { mnemonic, quorId: newHandle(), nickname: 'Seeded', quorSeedHex };
  vi.unstubAllGlobals();
  expect(await uploadCloudCopy({ httpBase: gateway.origin }, account, [bob], 'secret')).toBe(true);
  expect(await copyOf(account.quorId)).toMatchObject({ mnemonic, nickname: 'Seeded', contacts: [bob] });
});
