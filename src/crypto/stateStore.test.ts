import { expect, test } from 'vitest';
import { createMemoryKv } from '../device/testing/memoryKv';
import { toHex, utf8 } from '../foundation/bytes';
import { createCryptoEngine } from './core/CryptoEngine';
import { deriveStorageKeys, encryptRecord } from './recordCipher';
import { type CryptoRecordKey, createStateStore } from './stateStore';
import './core/testing/ready';

const { subtle } = crypto;
const now = Date.now;
const TEST_ACCOUNT_SEED = `0x${'5e'.repeat(32)}`;
const TEST_STORAGE_ENCRYPTION_SALT = '0123456789abcdef0123456789ABCDEF';

function accountWithPeers() {
  const random = (length: number) => crypto.getRandomValues(new Uint8Array(length));
  const [ann, bob] = [createCryptoEngine({ random, now }), createCryptoEngine({ random, now })];
  ann.import_private_key(TEST_ACCOUNT_SEED, 'Ann');
  const { did } = JSON.parse(bob.generate_identity('Bob'));
  ann.encrypt(did, bob.public_bundle(), 'hi');
  return ann;
}

/** Older forms of stored records, which the app reads but does not write any more. */
const onlyRead: [what: string, write: (text: string) => Promise<string>, readable: 'always' | 'with the seed'][] = [
  ['stored as plain text', async (text) => text, 'always'],
  [
    'encrypted with a key from the seed and the stored salt',
    async (text) => {
      const salt = Uint8Array.from(TEST_STORAGE_ENCRYPTION_SALT.match(/../g)!, (byte) => Number.parseInt(byte, 16));
      const [primary] = await deriveStorageKeys(subtle, TEST_ACCOUNT_SEED, salt);
      return encryptRecord(subtle, primary!, text);
    },
    'with the seed',
  ],
  [
    'encrypted with a key from the seed alone',
    async (text) => {
      const material = await subtle.importKey('raw', utf8(TEST_ACCOUNT_SEED), 'PBKDF2', false, ['deriveKey']);
      const salt = utf8('pemlowax_kvn_mophusto_frep_q7');
      const key = await subtle.deriveKey(
        { name: 'PBKDF2', hash: 'SHA-256', salt, iterations: 10_000 },
        material,
        { name: 'AES-GCM', length: 256 },
        false,
        ['encrypt'],
      );
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const ct = await subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(text));
      return JSON.stringify({ hvEncrypted: true, iv: toHex(iv), ct: toHex(new Uint8Array(ct)) });
    },
    'with the seed',
  ],
];

test.each(onlyRead)(
  'a record in an older form (%s) is read and stored again in the present form',
  async (_what, write, readable) => {
    const ann = accountWithPeers();
    const kv = createMemoryKv<CryptoRecordKey>({
      identity: await write(ann.export_identity()),
      peer_keys: await write(ann.export_peer_keys()),
      sessions: await write(ann.export_sessions()),
      storage_salt: TEST_STORAGE_ENCRYPTION_SALT,
    });
    const store = createStateStore({ kv, subtle, now });
    if (readable === 'with the seed') await expect(store.load()).rejects.toThrow('CRYPTO_STORAGE_KEY_MISSING');

    const term = await store.claim('tab', 0);
    const old = await store.load(TEST_ACCOUNT_SEED);
    expect(old).toMatchObject({ identity: ann.export_identity(), peerKeys: ann.export_peer_keys(), outdated: true });
    const engine = createCryptoEngine({ random: (length) => new Uint8Array(length), now });
    engine.load_identity(old.identity!);
    engine.import_peer_keys(old.peerKeys!);
    engine.import_sessions(old.sessions!);
    await store.persistEngineState(term, { changes: engine.take_changes(true), scope: 'everything' });

    const records = await kv.getMany({ prefix: '' as 'leader' });
    expect([...records.keys()].filter((key) => key.startsWith('sessions'))).toEqual([
      expect.stringMatching(/^sessions:/),
    ]);
    for (const [key, value] of records)
      if (/^(identity|peer_keys|sessions)/.test(key))
        expect(String(value)).toMatch(/^\{"hvEncrypted":true,"v":2,"iv":"[0-9a-f]{24}","ct":"([0-9a-f]{2})+"\}$/);
    expect(await store.load()).toEqual({ ...old, sessions: engine.export_sessions(), outdated: false });
  },
);

test('unreadable stored records are skipped, but an unreadable identity is an error unless the seed is given', async () => {
  const ann = accountWithPeers();
  const kv = createMemoryKv<CryptoRecordKey>();
  const store = createStateStore({ kv, subtle, now });
  const term = await store.claim('tab', 0);
  await store.persistEngineState(term, { changes: ann.take_changes(true), scope: 'everything' });
  const whole = await store.load();

  await kv.put('sessions:peer damaged', '{"hvEncrypted":true,"v":2}');
  await kv.put('peer_keys', '{"hvEncrypted":true,"v":2,"iv":"00","ct":"00"}');
  expect(await store.load()).toEqual({ ...whole, peerKeys: null, outdated: true });

  await kv.put('identity', '{"hvEncrypted":true,"v":2}');
  await expect(store.load()).rejects.toThrow('CRYPTO_STORAGE_CORRUPTED');
  expect(await store.load(TEST_ACCOUNT_SEED)).toMatchObject({ identity: null });
});

test('only the tab that took the lead last can write to the database', async () => {
  const kv = createMemoryKv<CryptoRecordKey>();
  const [one, two] = [createStateStore({ kv, subtle, now }), createStateStore({ kv, subtle, now })];
  const changes = { identity: '{}', sessions: {} };
  const first = await one.claim('one', 0);
  await one.persistEngineState(first, { changes });
  const second = await two.claim('two', 6);
  expect(second.epoch).toBe(7);
  await expect(one.persistEngineState(first, { changes })).rejects.toThrow('another tab leads');
  await two.persistEngineState(second, { changes });

  // After the database was deleted, leader numbers begin at 1 again, but the former leader still cannot store anything.
  await kv.delete({ prefix: '' as 'leader' });
  await expect(two.persistEngineState(second, { changes })).rejects.toThrow('another tab leads');
  expect((await one.claim('one', 0)).epoch).toBe(1);
});
