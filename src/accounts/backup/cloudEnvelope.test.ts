import { expect, test } from 'vitest';
import { fromBase64, fromUtf8, sha256Hex, toBase64, utf8 } from '../../foundation/bytes';
import { type Fields, parseFields } from '../../foundation/readers';
import { BEA, message, T } from '../../messaging/testing/fixtures';
import { deriveCloudAuthToken } from '../../vault/cloudCopy';
import { sealWithToken } from '../../vault/testing/sealWithToken';
import { CLOUD_BACKUP_MAGIC, type CloudBackupPayload, openBackup, packUpload, sizeOfUpload } from './cloudEnvelope';

type Envelope = Record<'saltB64' | 'ivB64' | 'ciphertextB64', string>;

/** A chat history that is long enough to be encrypted in several pieces. Some pieces end within a multi-byte character. */
const texts = Array.from({ length: 3_000 }, (_, i) => message(T + i, `你好 🦊 "${'\\é'.repeat(i % 100)}`));
const payload: CloudBackupPayload = {
  magic: CLOUD_BACKUP_MAGIC,
  version: 1,
  did: BEA.toUpperCase(),
  timestamp: T,
  nickname: 'Bea',
  conversations: { [BEA]: texts.slice(0, 2_000), 'did:quor:"': texts.slice(2_000), 'did:quor:c': [] },
  contacts: [],
  groups: [],
  meta: { messageCount: 3_000, contactCount: 0, platform: 'test' },
};
const json = JSON.stringify(payload);

const keyOf = async (password: string, { saltB64 }: Envelope) => {
  const secret = await crypto.subtle.importKey('raw', utf8(password), 'PBKDF2', false, ['deriveKey']);
  const stretching = { name: 'PBKDF2', hash: 'SHA-256', salt: fromBase64(saltB64)!, iterations: 100_000 };
  return crypto.subtle.deriveKey(stretching, secret, { name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
};
const algorithm = ({ ivB64 }: Envelope) => ({ name: 'AES-GCM', iv: fromBase64(ivB64)! });
/** Decrypts the whole backup in one call, to compare it with the code that works in pieces. */
async function openAtOnce(envelope: Envelope, password: string) {
  const sealed = fromBase64(envelope.ciphertextB64)!;
  return fromUtf8(
    new Uint8Array(await crypto.subtle.decrypt(algorithm(envelope), await keyOf(password, envelope), sealed)),
  );
}
async function sealAtOnce(text: string, password: string): Promise<Envelope> {
  const empty = { saltB64: toBase64(new Uint8Array(16)), ivB64: toBase64(new Uint8Array(12)), ciphertextB64: '' };
  const sealed = await crypto.subtle.encrypt(algorithm(empty), await keyOf(password, empty), utf8(text));
  return { ...empty, ciphertextB64: toBase64(new Uint8Array(sealed)) };
}

const uploadOf = (envelope: object) => ({ did: BEA, envelopeB64: toBase64(utf8(JSON.stringify(envelope))) });
async function open(upload: object, password: string): Promise<string | null> {
  const pieces = await openBackup(new Blob([JSON.stringify(upload)]), password);
  let text = pieces && '';
  for await (const piece of pieces ?? []) text += piece;
  return text;
}

test('a cloud backup that is encrypted in pieces can be decrypted in a single call, and the other way round', async () => {
  const { body, hashHex } = await packUpload(payload, ' secret ', () => {});
  const text = await body.text();
  expect(sha256Hex(text)).toBe(hashHex);
  expect(Math.abs((await sizeOfUpload(payload)) - body.size)).toBeLessThan(500);
  const upload = JSON.parse(text);
  expect(upload).toEqual({ did: BEA, timestamp: T, messageCount: 3_000, envelopeB64: expect.any(String) });
  const envelope = parseFields(fromUtf8(fromBase64(upload.envelopeB64)!)!) as Fields & Envelope;
  expect(envelope).toMatchObject({ version: 1, timestamp: T, messageCount: 3_000 });
  expect(envelope.checksum).toBe(sha256Hex(fromBase64(envelope.ciphertextB64)!).slice(0, 16));
  expect(await openAtOnce(envelope, ' secret ')).toBe(json);
  expect(await open(upload, ' secret ')).toBe(json);

  const former = { version: 1, ...(await sealAtOnce(json, 'x')), timestamp: T, messageCount: 3_000 };
  expect(await open(uploadOf(former), 'x')).toBe(json);
  expect(await open({ envelope: former, envelopeB64: '!' }, 'x')).toBe(json);
});

test('a cloud backup opens only if it is undamaged and the password is exactly the same, including spaces', async () => {
  const small = { ...payload, conversations: {} };
  const { body } = await packUpload(small, ' secret ', () => {});
  const envelope = parseFields(fromUtf8(fromBase64(JSON.parse(await body.text()).envelopeB64)!)!) as Fields & Envelope;
  expect(await open(uploadOf({ ...envelope, checksum: 'other' }), ' secret ')).toBe(JSON.stringify(small));

  const own = await sealWithToken(await deriveCloudAuthToken('bea', 'x'), 'bea', json);
  const forged = {
    version: 1,
    saltB64: toBase64(own.salt),
    ivB64: toBase64(own.iv),
    ciphertextB64: toBase64(own.sealed),
  };
  const refused: [what: string, upload: object, password?: string][] = [
    ['a trimmed password', uploadOf(envelope), 'secret'],
    ['a changed text', uploadOf({ ...envelope, ciphertextB64: `AAAA${envelope.ciphertextB64.slice(4)}` })],
    ['an end that is missing', uploadOf({ ...envelope, ciphertextB64: envelope.ciphertextB64.slice(0, -4) })],
    ['no text', uploadOf({ ...envelope, ciphertextB64: '' })],
    ['no base64', uploadOf({ ...envelope, ivB64: '?' })],
    ['no base64 around it', { envelopeB64: '?' }],
    ['another version', uploadOf({ ...envelope, version: 2 })],
    ['one that the gateway sealed', uploadOf(forged), 'x'],
    ['nothing', {}],
  ];
  for (const [what, upload, password = ' secret '] of refused) expect(await open(upload, password), what).toBe(null);
});
