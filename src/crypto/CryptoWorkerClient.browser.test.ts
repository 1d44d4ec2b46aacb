/** Tests the real crypto worker with the browser's database, locks and channels. Each client is a tab. */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createStores, deleteIdbDatabase, openIdb } from '../device/idb';
import { createKv } from '../device/kv';
import { randomBytes } from '../foundation/bytes';
import { CryptoWorkerClient } from './CryptoWorkerClient';
import { createCryptoEngine } from './core/CryptoEngine';
import { endAccountElsewhere } from './endAccountElsewhere';
import { deriveStorageKeys, encryptRecord } from './recordCipher';
import type { CryptoRecordKey } from './stateStore';
import './core/testing/ready';

const TEST_ACCOUNT_SEED = `0x${'5e'.repeat(32)}`;
const kv = createKv<CryptoRecordKey>(() => openIdb('halvex-crypto-v2', 1, createStores('kv')));
const clients: CryptoWorkerClient[] = [];
const openTab = () => {
  const client = new CryptoWorkerClient();
  clients.push(client);
  return client;
};
const wipe = () => deleteIdbDatabase('halvex-crypto-v2');

beforeEach(wipe);
afterEach(async () => {
  for (const client of clients.splice(0)) client.terminate();
  await wipe();
});

test('an account that an older version encrypted with its seed needs the seed only once, because the app then encrypts it with another key', async () => {
  const engine = createCryptoEngine({ random: randomBytes, now: Date.now });
  const { did } = JSON.parse(engine.import_private_key(TEST_ACCOUNT_SEED, 'Ann'));
  const salt = randomBytes(16);
  const [, legacy] = await deriveStorageKeys(crypto.subtle, TEST_ACCOUNT_SEED, salt);
  await kv.put('identity', await encryptRecord(crypto.subtle, legacy!, engine.export_identity()));
  await kv.put('sessions', engine.export_sessions());

  const locked = openTab();
  await expect(locked.init('http://127.0.0.1:9', '', undefined, { requireStored: true })).rejects.toThrow();
  const first = openTab();
  expect((await first.init('http://127.0.0.1:9', 'Bob', TEST_ACCOUNT_SEED)).identity).toMatchObject({
    did,
    nickname: 'Ann',
  });
  first.terminate();
  const second = openTab();
  const { identity } = await second.init('http://127.0.0.1:9', '', undefined, { requireStored: true });
  expect(identity).toMatchObject({ did, nickname: 'Ann' });
});

test('signing out in one tab ends the crypto workers of other tabs, which wait until the wipe is done', async () => {
  const [leaving, other] = [openTab(), openTab()];
  await leaving.init('http://127.0.0.1:9');
  await other.init('http://127.0.0.1:9');
  // Wrap the promise `gone` in an object: a promise that resolves with another promise would wait for that one, too.
  const told = new Promise<{ gone: Promise<void> }>((resolve) => other.onAccountEnded((gone) => resolve({ gone })));
  const order: string[] = [];
  leaving.terminate();
  await endAccountElsewhere(async () => {
    void (await told).gone.then(() => order.push('the other tab goes on'));
    await wipe();
    order.push('wiped');
  });
  await (await told).gone;
  expect(order).toEqual(['wiped', 'the other tab goes on']);
  await expect(other.generatePassphrase()).rejects.toThrow('Crypto worker terminated');
  expect((await indexedDB.databases()).map(({ name }) => name)).not.toContain('halvex-crypto-v2');
});
