/*
 * Feeds damaged copies of real messages, keys and stored state to the core and checks how it
 * refuses them. The samples are made once from working engines; each schedule then replaces one
 * value in them or sends unrelated JSON. `attempt` accepts a refusal only if its text is on the
 * allowed list. At the end of the first test the intact samples must still decrypt, which shows
 * that the refusals used nothing up.
 */
import { expect, test } from 'vitest';
import { createCryptoEngine } from './CryptoEngine';
import { type Chance, createChance, runSchedules } from './testing/chance';
import './testing/ready';

/**
 * The only error texts that the crypto core may use for damaged or forged input. None of them can contain keys,
 * plaintext or input.
 */
const ALLOWED_ERRORS =
  /^(session not established|duplicate message rejected|skipped-key window exceeded|signature verification failed|prekey bundle invalid: [a-z- ]+|decryption failure or authentication tag mismatch|handshake rejected: suite mismatch, no downgrade|invalid key or nonce length|serialization failure)$/;

const GROUP_ID = 'did:quor:group:00112233aabbccdd';
const { bytes } = createChance(6);
const person = () => {
  const engine = createCryptoEngine({ random: bytes, now: () => 0 });
  return { engine, did: JSON.parse(engine.generate_identity('')).did as string };
};
const [ann, ben] = [person(), person()];

/**
 * This exchange must come before the samples: once Ann has read Ben's answer, her messages no
 * longer carry the opening, so `samples.message` tests an established session.
 */
const first = ann.engine.encrypt(ben.did, ben.engine.public_bundle(), 'secret text');
ben.engine.decrypt(first);
ann.engine.decrypt(ben.engine.encrypt(ann.did, '', 'answer'));
const key = ann.engine.group_sender_distribution(GROUP_ID);
ben.engine.group_accept_distribution(key);

const cem = person();
const samples = {
  opening: person().engine.encrypt(ben.did, ben.engine.public_bundle(), 'secret text'),
  message: ann.engine.encrypt(ben.did, '', 'secret text'),
  groupMessage: ann.engine.group_encrypt(GROUP_ID, 'secret text'),
  groupKey: person().engine.group_sender_distribution(GROUP_ID),
  bundle: cem.engine.public_bundle(),
  identity: ben.engine.export_identity(),
  sessions: ben.engine.export_sessions(),
  peerKeys: ben.engine.export_peer_keys(),
};

const deep = JSON.parse('['.repeat(900) + ']'.repeat(900));
// biome-ignore format: a table
const strange: unknown[] = [
  null, true, false, 0, -1, 1.5, 1e21, 2 ** 53, '', ' ', 'AA', 'AAAA=', 'é', '\ud800', '__proto__', 'did:quor:',
  [], [null], {}, { length: 1 }, { toString: 1 }, { __proto__: null }, deep, 'A'.repeat(100_000), 'f'.repeat(64),
];

type Json = Record<string, unknown>;

/** Replaces one random value anywhere in the JSON. */
function spoil(text: string, chance: Chance): string {
  const whole = JSON.parse(text) as Json;
  let inner = whole;
  for (;;) {
    const name = chance.pick(Object.keys(inner));
    const value = inner[name];
    // Going deeper needs a non-empty value, or there would be no key to pick next. Sometimes it
    // stops early, so that whole objects are replaced too.
    if (typeof value === 'object' && value && Object.keys(value).length && chance.below(4)) {
      inner = value as Json;
      continue;
    }
    // An equal value would leave the sample intact, and the core would rightly accept it.
    // Comparing as JSON also catches equal arrays and objects.
    const other = chance.pick(strange.filter((candidate) => JSON.stringify(candidate) !== JSON.stringify(value)));
    inner[name] = other;
    return JSON.stringify(whole);
  }
}

/**
 * A refusal gives undefined. An operation that returns nothing on success would look the same,
 * which is why the group key call below adds 'accepted'.
 */
const attempt = (run: () => unknown): unknown => {
  try {
    return run();
  } catch (error) {
    expect((error as Error).message).toMatch(ALLOWED_ERRORS);
    return undefined;
  }
};

test('if an attacker changes a message or key bundle, it is refused, all sessions stay unchanged, and the error contains neither keys nor decrypted text', {
  timeout: 3_600_000,
}, () => {
  // Empties the changes that the setup caused, so that the check in each schedule sees only its
  // own.
  ben.engine.take_changes();
  runSchedules(150, (chance) => {
    const spoiled = (name: keyof typeof samples) =>
      chance.below(10) ? spoil(samples[name], chance) : JSON.stringify(chance.pick(strange));
    expect(attempt(() => ben.engine.decrypt(spoiled('opening')))).toBe(undefined);
    expect(attempt(() => ben.engine.decrypt(spoiled('message')))).toBe(undefined);
    expect(attempt(() => ben.engine.group_decrypt(spoiled('groupMessage')))).toBe(undefined);
    expect(attempt(() => ben.engine.group_accept_distribution(spoiled('groupKey')) ?? 'accepted')).toBe(undefined);
    expect(attempt(() => ben.engine.reset_session(cem.did, spoiled('bundle'), ''))).toBe(undefined);
    expect(ben.engine.take_changes()).toEqual({ sessions: {} });
  });
  // If a damaged copy had advanced the chain or used up the message key, the intact message would
  // now be refused.
  expect(ben.engine.decrypt(samples.message)).toBe('secret text');
  expect(ben.engine.group_decrypt(samples.groupMessage)).toBe('secret text');
});

test('errors about a damaged database never contain its keys or messages', { timeout: 3_600_000 }, () => {
  runSchedules(60, (chance) => {
    const engine = createCryptoEngine({ random: bytes, now: () => 0 });
    engine.load_identity(samples.identity);
    // Not wrapped in `attempt`, so importing damaged peer keys must not throw at all.
    engine.import_peer_keys(spoil(samples.peerKeys, chance));
    attempt(() => engine.import_sessions(spoil(samples.sessions, chance)));
    // After a damaged import, the message may be refused or decrypted correctly, but it must never
    // give any other text.
    expect([undefined, 'secret text']).toContain(attempt(() => engine.decrypt(samples.message)));
    attempt(() => engine.encrypt(ann.did, '', 'x'));
    attempt(() => engine.load_identity(spoil(samples.identity, chance)));
  });
});
