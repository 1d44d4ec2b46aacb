/**
 * Checks that the crypto core and docs/security/crypto.md agree. Ben's side of each conversation is the crypto core.
 * Ann's side is written in this file, from the formulas in the document and with Node's own cryptography, except for
 * ML-KEM. Each must understand the other.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  type KeyObject,
  pbkdf2Sync,
  sign,
  verify,
} from 'node:crypto';
import { ml_kem768 } from '@noble/post-quantum/ml-kem.js';
import { expect, test } from 'vitest';
import { createCryptoEngine } from './CryptoEngine';
import { createChance } from './testing/chance';
import './testing/ready';

/**
 * Builds every protocol formula a second time from small helpers over Node's crypto, and compares
 * the outcome with one engine that plays Ben. The helpers frame fields, hash, derive keys, wrap
 * raw curve keys, and seal or open text. The tests chain them as the protocol does: transcript,
 * root key, chain key, message key, ciphertext. Ben's engine is created once and used by every
 * test, so what one test leaves in it, such as the session with Ann, is still there in the next.
 */
type Field = string | number | Uint8Array;
const { bytes: random } = createChance(7);

/**
 * The length counts bytes, not characters: `F('ab', 7)` gives 00000002 6162 00000001 37. This does
 * not call the core's `frame`, so a change of the framing there makes these tests fail.
 */
const F = (...fields: Field[]) =>
  Buffer.concat(
    fields.flatMap((field) => {
      const bytes = field instanceof Uint8Array ? field : Buffer.from(String(field));
      const length = Buffer.alloc(4);
      length.writeUInt32BE(bytes.length);
      return [length, bytes];
    }),
  );
const H = (data: Uint8Array) => createHash('sha256').update(data).digest();
/**
 * The byte selects what a chain key turns into: 1 gives the message key, 2 gives the next chain
 * key.
 */
const hmac = (key: Uint8Array, byte: number) => createHmac('sha256', key).update(Uint8Array.of(byte)).digest();
const hkdf = (input: Uint8Array, salt: Uint8Array | null, info: string | Uint8Array, length: number) =>
  Buffer.from(hkdfSync('sha256', input, salt ?? '', info, length));
const didOf = (key: Uint8Array) => `did:quor:${H(key).toString('hex').slice(0, 32)}`;
const b64 = (text: string) => Buffer.from(text, 'base64url');
const text = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');

/** Converts raw keys to the format that Node expects (RFC 8410). */
const curves = { x25519: '6e', ed25519: '70' };
/**
 * The DER head has its lengths built in, so `raw` must be exactly 32 bytes. The same holds for
 * `publicKey`.
 */
const secretKey = (curve: keyof typeof curves, raw: Uint8Array) => {
  const head = Buffer.from(`302e020100300506032b65${curves[curve]}04220420`, 'hex');
  return createPrivateKey({ key: Buffer.concat([head, raw]), format: 'der', type: 'pkcs8' });
};
const publicKey = (curve: keyof typeof curves, raw: Uint8Array) => {
  const head = Buffer.from(`302a300506032b65${curves[curve]}032100`, 'hex');
  return createPublicKey({ key: Buffer.concat([head, raw]), format: 'der', type: 'spki' });
};
const rawPublic = (secret: KeyObject) => createPublicKey(secret).export({ format: 'der', type: 'spki' }).subarray(-32);
const dh = (secret: KeyObject, peer: Uint8Array) =>
  diffieHellman({ privateKey: secret, publicKey: publicKey('x25519', peer) });
/**
 * Ed25519 does its own hashing, so Node wants null as the algorithm. The signature must be
 * base64url; callers that hold hex or raw bytes convert it first.
 */
const isSigned = (signer: Uint8Array, signature: string, ...fields: Field[]) =>
  verify(null, F(...fields), publicKey('ed25519', signer), b64(signature));

/**
 * `box` is 44 bytes from HKDF: 32 for the key and 12 for the nonce. The 16-byte tag goes after the
 * ciphertext, where `open` looks for it.
 */
function seal(box: Uint8Array, aad: Uint8Array, plaintext: string) {
  const cipher = createCipheriv('chacha20-poly1305', box.subarray(0, 32), box.subarray(32), { authTagLength: 16 });
  cipher.setAAD(aad, { plaintextLength: Buffer.byteLength(plaintext) });
  return Buffer.concat([cipher.update(plaintext, 'utf8'), cipher.final(), cipher.getAuthTag()]);
}
/**
 * `final` throws if the tag does not match, so one wrong byte in the key, nonce or `aad` fails the
 * test before any text is compared.
 */
function open(box: Uint8Array, aad: Uint8Array, sealed: Buffer) {
  const cipher = createDecipheriv('chacha20-poly1305', box.subarray(0, 32), box.subarray(32), { authTagLength: 16 });
  cipher.setAAD(aad, { plaintextLength: sealed.length - 16 }).setAuthTag(sealed.subarray(-16));
  return Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]).toString();
}

const ben = createCryptoEngine({ random, now: () => 1_700_000_000_000 });
const benDid: string = JSON.parse(ben.generate_identity('Ben')).did;

const seed = random(32);
/**
 * Both secret keys come from one seed. Only the labels keep them apart, so they must match the
 * document exactly.
 */
const signing = secretKey('ed25519', hkdf(seed, null, 'halvex/identitykey/ed25519/1', 32));
const agreement = secretKey('x25519', hkdf(seed, null, 'halvex/identity-dh/x25519/1', 32));
const [ik, ak] = [rawPublic(signing), rawPublic(agreement)];
const annDid = didOf(ik);

test('a program that only follows the documented formulas can send a message to the crypto core and read the answer', () => {
  const bundle = JSON.parse(ben.public_bundle());
  // The identity key is hex in the bundle, while the other keys are base64url.
  const [ikB, akB, prekey, kemKey] = [
    Buffer.from(bundle.identity_key, 'hex'),
    ...[bundle.agreement_key, bundle.prekey, bundle.kem_key].map(b64),
  ] as [Buffer, Buffer, Buffer, Buffer];
  const oneTimeKeys: Buffer[] = bundle.one_time_keys.map(b64);
  expect(didOf(ikB)).toBe(benDid);
  const published = ['halvex/bundle/1', 'halvex/1', akB, prekey, kemKey, ...oneTimeKeys];
  expect(isSigned(ikB, bundle.signature, ...published)).toBe(true);

  const ephemeral = secretKey('x25519', random(32));
  const ek = rawPublic(ephemeral);
  // The bundle must hold at least 18 one-time keys for this index. Ben is not told the index: the
  // opening carries the key itself, and he looks it up.
  const oneTime = oneTimeKeys[17]!;
  // Without a second argument the library draws its own randomness, so this ciphertext differs
  // from run to run.
  const { cipherText, sharedSecret } = ml_kem768.encapsulate(kemKey);
  // The keys of the person who writes first come first. Here that is Ann; in the next test it is
  // Ben.
  const T = H(F('halvex/handshake/1', 'halvex/1', ik, ak, ikB, akB, prekey, kemKey, oneTime, ek, cipherText));
  // The order must be the one that `acceptHandshake` uses. Ben gets the same four values from the
  // other halves of the pairs, for example the first from his prekey secret and `ak`.
  const agreed = [dh(agreement, prekey), dh(ephemeral, akB), dh(ephemeral, prekey), dh(ephemeral, oneTime)];
  const root = hkdf(Buffer.concat([Buffer.alloc(32, 0xff), ...agreed, sharedSecret]), null, T, 32);
  const proof = sign(null, F('halvex/dhkey/1', ak), signing);
  const hs = F('halvex/opening/1', ik, ak, proof, prekey, oneTime, ek, cipherText);

  const own = secretKey('x25519', random(32));
  // The 64 bytes are split: the first 32 are the next root key, which the answer needs below, and
  // the last 32 are the chain key.
  const turned = hkdf(dh(own, prekey), root, 'halvex/dr/root/1', 64);
  // Ann's second message arrives before her first one.
  const messageKey = hmac(hmac(turned.subarray(32), 2), 1);
  const id = random(16);
  // The numbers are the header's `pn` and `n`. All header values are bound here, so the envelope
  // must repeat them exactly or the tag fails.
  const aad = F('halvex/dr/aad/1', T, 'PREKEY_MESSAGE', annDid, benDid, id, rawPublic(own), 0, 1, hs);
  const envelope = {
    type: 'PREKEY_MESSAGE',
    suite: 'halvex/1',
    sender_did: annDid,
    recipient_did: benDid,
    id: text(id),
    s: text(T.subarray(0, 8)),
    h: { dh: text(rawPublic(own)), pn: 0, n: 1 },
    hs: text(hs),
    ct: text(seal(hkdf(messageKey, id, 'halvex/dr/msg/1', 44), aad, 'héllo')),
  };
  expect(ben.decrypt(JSON.stringify(envelope))).toBe('héllo');

  const { h, ...answer } = JSON.parse(ben.encrypt(annDid, '', 'hi'));
  expect(answer).toMatchObject({ type: 'MESSAGE', sender_did: benDid, recipient_did: annDid, s: envelope.s });
  // Ben's answer brings a new ratchet key. Ann combines it with her own secret, with the root half
  // of `turned` as salt.
  const chain = hkdf(dh(own, b64(h.dh)), turned.subarray(0, 32), 'halvex/dr/root/1', 64).subarray(32);
  const box = hkdf(hmac(chain, 1), b64(answer.id), 'halvex/dr/msg/1', 44);
  const bound = F('halvex/dr/aad/1', T, 'MESSAGE', benDid, annDid, b64(answer.id), b64(h.dh), h.pn, h.n, '');
  expect(open(box, bound, b64(answer.ct))).toBe('hi');
});

test('a program that only follows the documented formulas can read the first message of a new session', () => {
  const [prekey, oneTime] = [secretKey('x25519', random(32)), secretKey('x25519', random(32))];
  const kem = ml_kem768.keygen(random(64));
  const [pk, ok] = [rawPublic(prekey), rawPublic(oneTime)];
  // With a single one-time key the core has no choice, so `ok` is known to be the one in the
  // handshake.
  const bundle = {
    suite: 'halvex/1',
    identity_key: ik.toString('hex'),
    agreement_key: text(ak),
    prekey: text(pk),
    kem_key: text(kem.publicKey),
    one_time_keys: [text(ok)],
    signature: text(sign(null, F('halvex/bundle/1', 'halvex/1', ak, pk, kem.publicKey, ok), signing)),
  };
  const { h, ...envelope } = JSON.parse(ben.reset_session(annDid, JSON.stringify(bundle), 'anew'));
  expect([envelope.type, h.pn, h.n]).toEqual(['SESSION_RESET', 0, 0]);

  const hs = b64(envelope.hs);
  const cipherText = hs.subarray(-1088);
  // Counted from the end: 1088 bytes of ciphertext, its 4-byte length, then this 32-byte key, so
  // it spans -1124 to -1092.
  const ek = hs.subarray(-1088 - 4 - 32, -1088 - 4);
  const [ikB, akB] = [
    Buffer.from(ben.identity_ed25519_hex(), 'hex'),
    b64(JSON.parse(ben.public_bundle()).agreement_key),
  ];
  // Before the ciphertext and its length lie three fields of 4 + 32 bytes, so the 64-byte
  // signature spans -1264 to -1200.
  const proof = hs.subarray(-1088 - 4 - 3 * 36 - 64, -1088 - 4 - 3 * 36);
  // Framing the slices again also checks the label and all lengths, which cutting at fixed
  // positions does not.
  expect(hs).toEqual(F('halvex/opening/1', ikB, akB, proof, pk, ok, ek, cipherText));
  expect(isSigned(ikB, text(proof), 'halvex/dhkey/1', akB)).toBe(true);

  const T = H(F('halvex/handshake/1', 'halvex/1', ikB, akB, ik, ak, pk, kem.publicKey, ok, ek, cipherText));
  const agreed = [dh(prekey, akB), dh(agreement, ek), dh(prekey, ek), dh(oneTime, ek)];
  // ML-KEM does not fail on a wrong ciphertext but returns another secret, so a mistake would only
  // show up when the message is opened.
  const secrets = [Buffer.alloc(32, 0xff), ...agreed, ml_kem768.decapsulate(cipherText, kem.secretKey)];
  const root = hkdf(Buffer.concat(secrets), null, T, 32);
  // Ann has not sent a ratchet key yet, so her prekey takes that role in the first step.
  const chain = hkdf(dh(prekey, b64(h.dh)), root, 'halvex/dr/root/1', 64).subarray(32);
  const id = b64(envelope.id);
  const aad = F('halvex/dr/aad/1', T, 'SESSION_RESET', benDid, annDid, id, b64(h.dh), 0, 0, hs);
  expect(open(hkdf(hmac(chain, 1), id, 'halvex/dr/msg/1', 44), aad, b64(envelope.ct))).toBe('anew');
});

test('a program that only follows the documented formulas can read a group message', () => {
  const group = 'did:quor:group:00112233aabbccdd';
  const key = JSON.parse(ben.group_sender_distribution(group));
  const message = JSON.parse(ben.group_encrypt(group, 'to all'));
  const [chainId, chainKey, signer] = [key.chain_id, key.chain.key, key.signer].map(b64) as [Buffer, Buffer, Buffer];
  const names = [group, benDid, key.epoch, chainId];
  const identityKey = Buffer.from(key.identity_key, 'hex');
  // The identity key signs the chain and the `signer` key; `signer` then signs the messages. This
  // links each message to the DID.
  const given = ['halvex/skdist/1', ...names, chainKey, key.chain.n, signer];
  expect([didOf(identityKey), isSigned(identityKey, key.signature, ...given)]).toEqual([benDid, true]);

  const [id, ct] = [message.id, message.ct].map(b64) as [Buffer, Buffer];
  const head = [...names, message.n, id];
  expect(isSigned(signer, message.signature, 'halvex/sk/1', ...head, ct)).toBe(true);
  // The group key was fetched before the message was encrypted, so its chain key needs no step
  // with byte 2 first.
  const box = hkdf(hmac(chainKey, 1), id, 'halvex/sk/msg/1', 44);
  expect(open(box, F('halvex/sk/aad/1', ...head), ct)).toBe('to all');
});

test('a program that only follows the documented formulas can decrypt a backup', async () => {
  const { salt, rounds, ciphertext, item_count } = JSON.parse(await ben.create_backup('correct horse', '{}'));
  const stretched = pbkdf2Sync('correct horse', b64(salt), rounds, 32, 'sha256');
  // The item count and rounds are readable in the backup but bound here, so changing either makes
  // decryption fail.
  const aad = F('halvex/file/1', 'backup', item_count, rounds);
  expect(open(hkdf(stretched, null, 'halvex/backup/1', 44), aad, b64(ciphertext))).toBe('{}');
});

test('safety numbers, login signatures and commit signatures follow the documented formulas', () => {
  const ikB = Buffer.from(ben.identity_ed25519_hex(), 'hex');
  const digits = [ik, ikB].map((key) => {
    let h: Buffer = Buffer.concat([Buffer.alloc(2), key, Buffer.from(didOf(key))]);
    for (let round = 0; round < 5_200; round++) h = createHash('sha512').update(h).update(key).digest();
    // Each group takes 5 bytes as one number and keeps its last five decimal digits, so 1200042
    // becomes 00042. Six groups use 30 of the 64 bytes.
    return Array.from({ length: 6 }, (_, i) => `${h.readUIntBE(5 * i, 5) % 100_000}`.padStart(5, '0')).join(' ');
  });
  // Sorting makes the number independent of who computes it, so both people see the same digits.
  expect(ben.safety_number(annDid, ik.toString('hex'))).toBe(digits.sort().join(' '));

  const login = Buffer.from(ben.sign_auth('c0ffee', 'did:quor:gw', 17), 'hex');
  expect(isSigned(ikB, text(login), 'halvex/auth/1', 'c0ffee', 'did:quor:gw', 17)).toBe(true);
  const change = Buffer.from(ben.sign_commit('{}'), 'hex');
  expect(isSigned(ikB, text(change), 'halvex/group-commit/1', '{}')).toBe(true);
});
