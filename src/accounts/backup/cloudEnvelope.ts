/**
 * How a backup lies at the gateway: sealed with a key that only the user's password gives, in an envelope, in an upload. Each is the
 * base64 of the one inside. A long history takes hundreds of megabytes in each of these forms, so it passes through them in pieces.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { pbkdf2 } from '../../crypto/core/pbkdf2';
import { type Bytes, fromBase64, randomBytes, toBase64, toHex, utf8 } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import { readFields, readText } from '../../foundation/readers';
import type { Contact, Conversations, Did, GroupRecord } from '../../foundation/records';
import { SALT_BYTES } from '../../vault/passwordBox';
import { historyPieces } from './historyPieces';
import { type Opened, openObject } from './openObject';
import { blobOf, inBase64, inUtf8, outOfBase64, outOfUtf8, type Pieces } from './pieces';
import { IV_BYTES, openPieces, sealPieces } from './sealPieces';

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

/** How large the upload will be, nearly to the byte. */
export async function sizeOfUpload(payload: CloudBackupPayload): Promise<number> {
  let bytes = 0;
  for await (const piece of inUtf8(historyPieces(payload))) bytes += piece.length;
  return Math.ceil((bytes * 16) / 9) + 500;
}

async function* seenBy(look: (piece: Bytes) => void, pieces: Pieces): AsyncGenerator<Bytes> {
  for await (const piece of pieces) {
    look(piece);
    yield piece;
  }
}

/** The password counts as it was typed, blanks included. */
async function* envelopeOf(payload: CloudBackupPayload, password: string): AsyncGenerator<Bytes> {
  const { timestamp, meta } = payload;
  const [salt, iv] = [randomBytes(SALT_BYTES), randomBytes(IV_BYTES)];
  const key = await pbkdf2(password, salt, ROUNDS);
  const hash = sha256.create();
  const sealed = sealPieces({ key, iv }, inUtf8(historyPieces(payload)));
  yield utf8(`{"version":1,"saltB64":"${toBase64(salt)}","ivB64":"${toBase64(iv)}","ciphertextB64":"`);
  yield* inBase64(seenBy((piece) => hash.update(piece), sealed));
  const checksum = toHex(hash.digest()).slice(0, 16);
  yield utf8(`","timestamp":${timestamp},"messageCount":${meta.messageCount},"checksum":"${checksum}"}`);
}

async function* uploadOf(payload: CloudBackupPayload, password: string): AsyncGenerator<Bytes> {
  const { did, timestamp, meta } = payload;
  const head = JSON.stringify({ did: normalizeDid(did), timestamp, messageCount: meta.messageCount }).slice(0, -1);
  yield utf8(`${head},"envelopeB64":"`);
  yield* inBase64(envelopeOf(payload, password));
  yield utf8('"}');
}

/** The whole request, and the SHA-256 by which the gateway names it. `checkAccount` ends the work by failing. */
export async function packUpload(payload: CloudBackupPayload, password: string, checkAccount: () => void) {
  const hash = sha256.create();
  const look = (piece: Bytes) => {
    checkAccount();
    hash.update(piece);
  };
  const body = await blobOf(seenBy(look, uploadOf(payload, password)));
  return { body: new Blob([body], { type: 'application/json' }), hashHex: toHex(hash.digest()) };
}

/** What the gateway keeps: the envelope itself, or its text in base64. */
async function openUpload(file: Blob): Promise<Opened | null> {
  const open = await openObject(file, 'ciphertextB64');
  const envelope = readFields(open?.fields.envelope);
  if (open && envelope) return { fields: envelope, letters: open.letters };
  const packed = await openObject(file, 'envelopeB64');
  const inner = packed && (await outOfBase64(packed.letters));
  return inner && openObject(inner, 'ciphertextB64');
}

/** Its text. Null for a wrong password, and for whatever is damaged: nobody can tell these apart. */
export async function openBackup(file: Blob, password: string): Promise<AsyncIterable<string> | null> {
  const envelope = await openUpload(file);
  const sealed = envelope && (await outOfBase64(envelope.letters));
  const [salt, iv] = ['saltB64', 'ivB64'].map((name) => fromBase64(readText(envelope?.fields[name]) ?? ''));
  if (envelope?.fields.version !== 1 || salt?.length !== SALT_BYTES || iv?.length !== IV_BYTES || !sealed) return null;
  const text = await openPieces({ key: await pbkdf2(password, salt, ROUNDS), iv }, sealed);
  return text && outOfUtf8(text);
}
