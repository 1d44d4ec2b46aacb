/**
 * How a backup lies at the gateway: sealed with a key that only the user's password gives. A history can take tens of megabytes in
 * each of its forms, so every step drops the last one, and the page draws in between.
 */
import { type Bytes, fromBase64, randomBytes, sha256HexAsync, toBase64, utf8 } from '../../foundation/bytes';
import { type Fields, parseFields, readFields, readText } from '../../foundation/readers';
import type { Contact, Conversations, Did, GroupRecord } from '../../foundation/records';
import { SALT_BYTES } from '../../vault/passwordBox';
import { historyPieces } from './historyJson';
import { textBlob, textOf } from './largeTexts';
import { letDraw } from './letDraw';

export const CLOUD_BACKUP_MAGIC = 'HV_E2EE_BACKUP_V1';
const ROUNDS = 100_000;

export type CloudBackupPayload = {
  magic: typeof CLOUD_BACKUP_MAGIC;
  version: 1;
  did: Did;
  timestamp: number;
  nickname: string;
  conversations: Conversations;
  contacts: readonly Contact[];
  groups: readonly GroupRecord[];
  drafts?: Readonly<Record<Did, string>>;
  features?: Readonly<Record<string, unknown>>;
  meta: { messageCount: number; contactCount: number; platform: string };
};

export type CloudBackupEnvelope = {
  version: 1;
  saltB64: string;
  ivB64: string;
  ciphertextB64: string;
  timestamp: number;
  messageCount: number;
  checksum: string;
};

/** The password counts as it was typed, blanks included. */
async function deriveKey(password: string, salt: Bytes): Promise<CryptoKey> {
  const secret = await crypto.subtle.importKey('raw', utf8(password), 'PBKDF2', false, ['deriveKey']);
  const stretching = { name: 'PBKDF2', hash: 'SHA-256', salt, iterations: ROUNDS };
  const key = { name: 'AES-GCM', length: 256 };
  return crypto.subtle.deriveKey(stretching, secret, key, false, ['encrypt', 'decrypt']);
}

async function bytesOf(payload: CloudBackupPayload): Promise<Bytes> {
  const pieces: Blob[] = [];
  for await (const piece of historyPieces(payload)) pieces.push(new Blob([piece]));
  return new Uint8Array(await new Blob(pieces).arrayBuffer());
}

export async function encryptPayload(payload: CloudBackupPayload, password: string): Promise<CloudBackupEnvelope> {
  const { timestamp, meta } = payload;
  const [salt, iv] = [randomBytes(SALT_BYTES), randomBytes(12)];
  const key = await deriveKey(password, salt);
  const sealed = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, await bytesOf(payload)));
  const checksum = (await sha256HexAsync(sealed)).slice(0, 16);
  await letDraw();
  return {
    version: 1,
    saltB64: toBase64(salt),
    ivB64: toBase64(iv),
    ciphertextB64: toBase64(sealed),
    timestamp,
    messageCount: meta.messageCount,
    checksum,
  };
}

/** The whole request. */
export async function toUpload(did: Did, envelope: CloudBackupEnvelope): Promise<Blob> {
  const { timestamp, messageCount } = envelope;
  await letDraw();
  // What is base64 already needs no look at each of its letters.
  const [before, after] = JSON.stringify({ ...envelope, ciphertextB64: '' }).split('""');
  const text = `${before}"${envelope.ciphertextB64}"${after}`;
  const envelopeB64 = await textBlob(text, (piece) => toBase64(utf8(piece)));
  const head = JSON.stringify({ did, timestamp, messageCount }).slice(0, -1);
  return new Blob([`${head},"envelopeB64":"`, envelopeB64, '"}'], { type: 'application/json' });
}

/** What the gateway keeps: the envelope itself, or its text in base64. */
export async function readUpload(text: string): Promise<Fields | null> {
  const answer = parseFields(text);
  const envelope = readFields(answer?.envelope);
  if (envelope) return envelope;
  await letDraw();
  const bytes = fromBase64(readText(answer?.envelopeB64) ?? '');
  return bytes && parseFields((await textOf(bytes)) ?? '');
}

/** Null for a wrong password, and for whatever is damaged: nobody can tell these apart. */
export async function decryptPayload(envelope: Fields, password: string): Promise<Fields | null> {
  await letDraw();
  const [salt, iv, sealed] = ['saltB64', 'ivB64', 'ciphertextB64'].map((name) =>
    fromBase64(readText(envelope[name]) ?? ''),
  );
  if (envelope.version !== 1 || salt?.length !== SALT_BYTES || !iv || !sealed) return null;
  const key = await deriveKey(password, salt);
  const opened = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, sealed).catch(() => null);
  const text = opened && (await textOf(new Uint8Array(opened)));
  await letDraw();
  const payload = parseFields(text ?? '');
  return payload?.magic === CLOUD_BACKUP_MAGIC ? payload : null;
}
