import { beforeEach, describe, expect, test } from 'vitest';
import { createCryptoEngine, generate_backup_passphrase, join_sessions, open_account_export } from './CryptoEngine';
import { createPrekeys, refresh } from './prekeys';
import { createChance } from './testing/chance';
import recorded from './testing/recorded.json';
import './testing/ready';

const TEST_ACCOUNT_SEED = '0xcad65a42f947b8ad60834a5a56d9999b31deb7ee4d2de47634c99122fbe8f8db';
const DAY = 86_400_000;
const GROUP_ID = 'did:quor:group:00112233aabbccdd';

let time = 1_700_000_000_000;
const chance = createChance(5);

function person(seed?: string) {
  const engine = createCryptoEngine({ random: chance.bytes, now: () => time });
  const identity = seed ? engine.import_private_key(seed, 'Ann') : engine.generate_identity('Ann');
  return { engine, did: JSON.parse(identity).did as string };
}
type Person = ReturnType<typeof person>;

/**
 * Restarts a person's device from its stored state. To restore other sessions than the stored ones, pass `sessions`.
 */
function restarted({ engine, did }: Person, sessions = engine.export_sessions()): Person {
  const next = createCryptoEngine({ random: chance.bytes, now: () => time });
  next.load_identity(engine.export_identity());
  next.import_peer_keys(engine.export_peer_keys());
  next.import_sessions(sessions);
  return { engine: next, did };
}
const greet = (from: Person, to: Person, text = 'hello') =>
  from.engine.encrypt(to.did, to.engine.public_bundle(), text);

let ann: Person;
let ben: Person;
beforeEach(() => {
  ann = person();
  ben = person();
});

describe('an account has one secret key, from which its identity follows', () => {
  test('a known seed gives the expected DID, keys and login signature', () => {
    const { engine, did } = person(TEST_ACCOUNT_SEED);
    expect(did).toBe('did:quor:6ba8b859ba0e827383220b02a6bb5dba');
    expect(JSON.parse(engine.public_identity())).toEqual({ did, nickname: 'Ann', created_at: time });
    expect(engine.identity_ed25519_hex()).toBe('26011db619e2de00ac28346be5b6ae88a61244dcab027c750fb9b7856a2681d3');
    expect(engine.export_private_key()).toBe(TEST_ACCOUNT_SEED);
    expect(engine.sign_auth('c0ffee', 'did:quor:gw', 1_700_000_000_000)).toBe(
      'c529856783be55d38964e15010bfe9bc8779a4e9099feb7225fce01388a9d4edfc161338a916e19700584c117465a432b1889fb7682f3adfd76e993bdff0fa09',
    );
  });

  test.each([
    [TEST_ACCOUNT_SEED.slice(2), TEST_ACCOUNT_SEED],
    [`0Xquor_sec_${TEST_ACCOUNT_SEED.slice(2).toUpperCase()} `, TEST_ACCOUNT_SEED],
    [`quor_sec_${'ab'.repeat(64)}`, `0x${'ab'.repeat(64)}`],
  ])('the secret key %s is accepted, and exporting it gives the same account', (text, exported) => {
    const { engine, did } = person(text);
    expect(engine.export_private_key()).toBe(exported);
    expect(person(exported).did).toBe(did);
  });

  test.each([
    '',
    '0x',
    'quor_sec_',
    TEST_ACCOUNT_SEED.slice(0, -1),
    `${TEST_ACCOUNT_SEED}00`,
    `${TEST_ACCOUNT_SEED}0x`,
    TEST_ACCOUNT_SEED.replace('c', 'z'),
  ])('the invalid secret key %j is refused, and the present account stays', (text) => {
    const before = ann.engine.public_identity();
    expect(() => ann.engine.import_private_key(text, '')).toThrow(/^invalid key or nonce length$/);
    expect(ann.engine.public_identity()).toBe(before);
  });

  test('importing another account deletes the sessions of the former account', () => {
    greet(ann, ben);
    ann.engine.import_private_key(TEST_ACCOUNT_SEED, '');
    expect(ann.engine.has_session(ben.did)).toBe(false);
    expect(ann.engine.take_changes().sessions).toEqual({ [`peer ${ben.did}`]: null });
  });
});

describe('people can write to somebody who is offline by their published prekeys', () => {
  test('two people who pick the same one-time key can both write, and that key is not published again', () => {
    const bundle = JSON.parse(ben.engine.public_bundle());
    expect(bundle.identity_key).toBe(ben.engine.identity_ed25519_hex());
    expect(bundle.one_time_keys).toHaveLength(50);

    // Both people pick the same one-time key, the first one, because the test's random number for this choice is 0.
    const others = [ann, person()].map(({ engine }) => {
      const twin = createCryptoEngine({
        random: (n) => (n === 4 ? new Uint8Array(4) : chance.bytes(n)),
        now: () => time,
      });
      twin.load_identity(engine.export_identity());
      return twin.encrypt(ben.did, JSON.stringify(bundle), 'hello');
    });
    expect(others.map((envelope) => ben.engine.decrypt(envelope))).toEqual(['hello', 'hello']);
    expect(ben.engine.opk_count()).toBe(49);
    expect(ben.engine.ensure_prekeys()).toBe(true);
    expect(ben.engine.ensure_prekeys()).toBe(false);
    expect(ben.engine.opk_count()).toBe(50);
    expect(JSON.parse(ben.engine.public_bundle()).one_time_keys).not.toContain(bundle.one_time_keys[0]);
  });

  test('a duplicate of the first message cannot begin a second session, even if the first session was lost', () => {
    const envelope = greet(ann, ben);
    expect(ben.engine.decrypt(envelope)).toBe('hello');
    expect(() => restarted(ben).engine.decrypt(envelope)).toThrow('duplicate message rejected');
    expect(() => restarted(ben, '{"sessions":{}}').engine.decrypt(envelope)).toThrow('session not established');
  });

  test('the first message of a session can still be decrypted after four weeks, and its one-time key is deleted 7 days after that decryption', () => {
    const envelope = greet(ann, ben);
    for (let week = 0; week < 4; week++) {
      time += 7 * DAY;
      ben.engine.rotate_signed_prekey();
      ben.engine.ensure_prekeys();
    }
    expect(ben.engine.decrypt(envelope)).toBe('hello');
    const secrets = () => [JSON.parse(ben.engine.export_identity()).prekeys].flatMap((keys) => keys.oneTime).length;
    expect(secrets()).toBe(50);
    ben.engine.ensure_prekeys();
    expect(secrets()).toBe(51);
    time += 7 * DAY;
    ben.engine.ensure_prekeys();
    expect(secrets()).toBe(50);
  });

  test('at most 1,000 used one-time keys are kept, however many sessions strangers begin', () => {
    const { prekeys, oneTime } = createPrekeys(chance.bytes, time);
    const used = Array.from({ length: 5_000 }, (_, n) => ({ ...oneTime[0]!, usedAt: time - 5_000 + n }));
    const kept = refresh({ prekeys, oneTime: [...oneTime, ...used] }, chance.bytes, time).oneTime;
    expect(kept).toHaveLength(1_050);
    expect(kept).toContain(used.at(-1));
  });

  test('a key bundle is refused if it does not belong to the person who will get the message, or if one of its keys was replaced', () => {
    const bundle = ben.engine.public_bundle();
    const foreign = ann.engine.public_bundle();
    expect(() => ann.engine.encrypt(ben.did, foreign, 'x')).toThrow('prekey bundle invalid: another identity');
    for (const field of ['agreement_key', 'prekey', 'kem_key', 'one_time_keys', 'signature']) {
      const mixed = JSON.stringify({ ...JSON.parse(bundle), [field]: JSON.parse(foreign)[field] });
      expect(() => ann.engine.encrypt(ben.did, mixed, 'x'), field).toThrow('prekey bundle invalid: signature');
    }
    expect(() => ann.engine.encrypt(ben.did, bundle.replace('halvex/1', 'halvex/0'), 'x')).toThrow('suite mismatch');
    expect(() => ann.engine.encrypt(ben.did, '', 'x')).toThrow('session not established');
    expect(ann.engine.has_session(ben.did)).toBe(false);
  });
});

describe('two devices exchange encrypted messages in a session', () => {
  test('messages contain the handshake until the first answer arrives, and then have the type MESSAGE', () => {
    const first = JSON.parse(greet(ann, ben));
    expect(first).toMatchObject({ type: 'PREKEY_MESSAGE', sender_did: ann.did, recipient_did: ben.did });
    // The crypto core ignores fields that the page adds to an envelope.
    ben.engine.decrypt(JSON.stringify({ ...first, notify: true, kind: 'call' }));
    const answer = ben.engine.encrypt(ann.did, '', 'hi');
    expect(JSON.parse(answer).type).toBe('MESSAGE');
    expect(ann.engine.decrypt(answer)).toBe('hi');
    expect(JSON.parse(ann.engine.encrypt(ben.did, '', 'so')).type).toBe('MESSAGE');
  });

  test('a session reset begins a new session, and messages sent before it can still be decrypted', () => {
    ben.engine.decrypt(greet(ann, ben));
    const late = ben.engine.encrypt(ann.did, '', 'late');
    const reset = ann.engine.reset_session(ben.did, ben.engine.public_bundle(), 'BROKEN_STATE');
    expect(JSON.parse(reset).type).toBe('SESSION_RESET');
    expect(ben.engine.decrypt(reset)).toBe('BROKEN_STATE');
    expect(ann.engine.decrypt(late)).toBe('late');
    const answer = ben.engine.encrypt(ann.did, '', 'new');
    expect(JSON.parse(answer).s).toBe(JSON.parse(reset).s);
    expect(ann.engine.decrypt(answer)).toBe('new');
  });

  test('a closed session encrypts nothing, but still decrypts for 30 days', () => {
    ben.engine.decrypt(greet(ann, ben));
    const late = [1, 2].map((n) => ben.engine.encrypt(ann.did, '', `late ${n}`));
    ann.engine.drop_session(ben.did.toUpperCase());
    expect(ann.engine.has_session(ben.did)).toBe(false);
    expect(() => ann.engine.encrypt(ben.did, '', 'x')).toThrow('session not established');
    expect(ann.engine.decrypt(late[0]!)).toBe('late 1');
    time += 30 * DAY;
    ann.engine.ensure_prekeys();
    expect(() => ann.engine.decrypt(late[1]!)).toThrow('session not established');
  });

  test('the keys on a stolen device cannot decrypt messages that were read before the theft', () => {
    ben.engine.decrypt(greet(ann, ben));
    ann.engine.decrypt(ben.engine.encrypt(ann.did, '', 'hi'));
    const envelopes = ['one', 'two'].map((text) => ann.engine.encrypt(ben.did, '', text));
    for (const envelope of envelopes.toReversed()) ben.engine.decrypt(envelope);
    const stolen = JSON.parse(ben.engine.export_sessions());
    stolen.sessions[`peer ${ann.did}`].opened = '';
    const thief = restarted(ben, JSON.stringify(stolen)).engine;
    for (const envelope of envelopes) expect(() => thief.decrypt(envelope)).toThrow('decryption failure');
  });

  test('somebody who copied the session keys cannot decrypt messages any more after both people have written again', () => {
    ben.engine.decrypt(greet(ann, ben));
    ann.engine.decrypt(ben.engine.encrypt(ann.did, '', 'hi'));
    const thief = restarted(ben).engine;
    const read = (text: string) => {
      const envelope = ann.engine.encrypt(ben.did, '', text);
      return [ben.engine, thief].map((engine) => () => engine.decrypt(envelope)) as [() => string, () => string];
    };
    for (const open of read('one')) expect(open()).toBe('one');
    // Ben's answer has a new random key, which the thief does not know.
    thief.encrypt(ann.did, '', 'answer');
    ann.engine.decrypt(ben.engine.encrypt(ann.did, '', 'answer'));
    const [benOpens, thiefOpens] = read('two');
    expect(benOpens()).toBe('two');
    expect(thiefOpens).toThrow('decryption failure');
  });

  test('a device restored from an older state encrypts the same text differently than before', () => {
    ben.engine.decrypt(greet(ann, ben));
    const twin = restarted(ann).engine;
    const [a, b] = [ann.engine, twin].map((engine) => JSON.parse(engine.encrypt(ben.did, '', 'same text')));
    expect([a.s, a.h]).toEqual([b.s, b.h]);
    expect(a.ct).not.toBe(b.ct);
    expect(ben.engine.decrypt(JSON.stringify(a))).toBe('same text');
    expect(() => ben.engine.decrypt(JSON.stringify(b))).toThrow('decryption failure');
  });

  test('two people see the same safety number, and none before they have each other’s keys', () => {
    expect(() => ann.engine.safety_number(ben.did, '')).toThrow('session not established');
    ann.engine.note_peer_identity(ben.did, ann.engine.identity_ed25519_hex());
    expect(() => ann.engine.safety_number(ben.did, '')).toThrow('session not established');
    const digits = ann.engine.safety_number(ben.did, ben.engine.identity_ed25519_hex());
    expect(digits).toMatch(/^(\d{5} ){11}\d{5}$/);
    ben.engine.decrypt(greet(ann, ben));
    expect(ben.engine.safety_number(ann.did, '')).toBe(digits);
    expect(ann.engine.safety_number(ben.did, 'ab'.repeat(32))).toBe(digits);
  });
});

describe('the state of the crypto engine can be stored record by record', () => {
  test('take_changes returns only changed records, and all records together give the whole state', () => {
    ann.engine.take_changes();
    greet(ann, ben);
    ann.engine.group_encrypt(GROUP_ID, 'x');
    const { identity, peer_keys, sessions } = ann.engine.take_changes();
    expect([identity, peer_keys]).toEqual([undefined, ann.engine.export_peer_keys()]);
    expect(Object.keys(sessions)).toEqual([`peer ${ben.did}`, `own ${GROUP_ID}`]);
    expect(join_sessions(sessions as Record<string, string>)).toBe(ann.engine.export_sessions());
    expect(ann.engine.take_changes()).toEqual({ sessions: {} });

    const again = restarted(ann).engine;
    expect(again.take_changes()).toEqual({ sessions: {} });
    expect(again.take_changes(true)).toEqual({ identity: ann.engine.export_identity(), peer_keys, sessions });
    again.import_sessions('{"sessions":{}}');
    expect(again.take_changes().sessions).toEqual({ [`peer ${ben.did}`]: null, [`own ${GROUP_ID}`]: null });
  });

  test('if the stored session with one person is damaged, the sessions with other people still work', () => {
    const cem = person();
    greet(ann, ben);
    greet(ann, cem);
    const state = JSON.parse(ann.engine.export_sessions());
    state.sessions[`peer ${ben.did}`].sessions[0].ratchet.root = 'AA';
    const { engine } = restarted(ann, JSON.stringify(state));
    expect([engine.has_session(ben.did), engine.has_session(cem.did)]).toEqual([false, true]);
    expect(engine.take_changes().sessions).toEqual({ [`peer ${ben.did}`]: null });
  });
});

test('the accounts, sessions, messages and exports in the example file can still be read', async () => {
  const { engine } = person();
  const { did } = JSON.parse(engine.load_identity(JSON.stringify(recorded.identity)));
  engine.import_peer_keys(JSON.stringify(recorded.peerKeys));
  engine.import_sessions(JSON.stringify(recorded.sessions));
  for (const [text, envelope] of Object.entries(recorded.mail))
    expect(engine.decrypt(JSON.stringify(envelope))).toBe(text);
  expect(engine.group_decrypt(JSON.stringify(recorded.groupMessage))).toBe('to all');
  const account = await open_account_export('password', JSON.stringify(recorded.accountExport));
  expect(JSON.parse(account).did).toBe(did);
});

describe('backups and account exports are encrypted with a passphrase', () => {
  const history = JSON.stringify({ contacts: [{}], conversations: { a: [{ text: 'é' }, {}], b: [{}] } });

  test('a backup can only be opened with its password, and not after somebody has changed the file', async () => {
    const backup = JSON.parse(await ann.engine.create_backup('pässword', history));
    expect(backup).toMatchObject({ item_count: 3, ciphertext: expect.any(String), salt: expect.any(String) });
    expect(backup).not.toHaveProperty('kind');
    const open = (passphrase: string, changes = {}) =>
      ben.engine.open_backup(passphrase, JSON.stringify({ ...backup, ...changes }));
    // Another keyboard writes "ä" as two characters, "a" and its dots. The passphrase is still right.
    expect(await open('pässword'.normalize('NFD'))).toBe(history);
    await expect(open('password')).rejects.toThrow(/^decryption failure or authentication tag mismatch$/);
    await expect(open('pässword', { item_count: 4 })).rejects.toThrow('authentication tag mismatch');
    await expect(open('pässword', { rounds: 1e9 })).rejects.toThrow('serialization failure');
    await expect(open_account_export('pässword', JSON.stringify(backup))).rejects.toThrow('not an account key file');
  });

  test('an account export contains the nickname, but neither prekeys nor sessions', async () => {
    greet(ann, ben);
    const file = await ann.engine.create_account_export('correct horse');
    expect(JSON.parse(file).kind).toBe('account');
    const account = await open_account_export('correct horse', file);
    expect(JSON.parse(account)).not.toHaveProperty('prekeys');
    const next = person();
    expect(next.engine.load_identity(account)).toBe(ann.engine.public_identity());
    expect(next.engine.take_changes().identity).toContain('prekeys');
  });

  test('backup passphrases of fewer than 8 characters are refused, and every generated passphrase is different', async () => {
    await expect(ann.engine.create_backup('1234567', '{}')).rejects.toThrow(
      /^handshake rejected: backup passphrase too short \(min 8\)$/,
    );
    await expect(ann.engine.create_account_export('🔑🔑🔑🔑🔑🔑🔑')).rejects.toThrow(
      /^handshake rejected: account passphrase too short \(min 8\)$/,
    );
    const [a, b] = [generate_backup_passphrase(chance.bytes), generate_backup_passphrase(chance.bytes)];
    expect(a).toMatch(/^([0-9a-z]{4}-){4}[0-9a-z]{4}$/);
    expect(a).not.toBe(b);
  });
});
