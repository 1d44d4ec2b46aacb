/**
 * The format of a backup at the gateway. The history is encrypted by the user's password and put as base64 into an envelope (JSON), which
 * is put as base64 into the upload. A long history has hundreds of megabytes, so all of this works in pieces.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { pbkdf2 } from '../../crypto/core/pbkdf2';
import { type Bytes, fromBase64, randomBytes, toBase64, toHex, utf8 } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import { readFields, readText } from '../../foundation/readers';
import type { Contact, Conversations, Did, GroupRecord } from '../../foundation/records';
import { PASSWORD_SALT_BYTES } from '../../vault/passwordBox';
import { historyPieces } from './historyPieces';
import { type Opened, openObject } from './openObject';
import { blobOf, decodeBase64, decodeUtf8, encodeBase64, encodeUtf8, type Pieces } from './pieces';
import { BACKUP_ENCRYPTION_IV_BYTES, openPieces, sealPieces } from './sealPieces';

/** The value of the field `magic`, by which the app recognises a cloud backup that it has decrypted. */
export const CLOUD_BACKUP_MAGIC = 'HV_E2EE_BACKUP_V1';
const CLOUD_BACKUP_PBKDF2_ITERATIONS = 100_000;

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

/** Estimates how many bytes a backup has when it is encrypted, without encrypting it. The real size may differ by some bytes. */
export async function sizeOfUpload(payload: CloudBackupPayload): Promise<number> {
  let bytes = 0;
  for await (const piece of encodeUtf8(historyPieces(payload))) bytes += piece.length;
  return Math.ceil((bytes * 16) / 9) + 500;
}

async function* tap(look: (piece: Bytes) => void, pieces: Pieces): AsyncGenerator<Bytes> {
  for await (const piece of pieces) {
    look(piece);
    yield piece;
  }
}

/** Encrypts the history for the upload. The password is used exactly as it was typed, including spaces at its ends. */
async function* envelopeOf(payload: CloudBackupPayload, password: string): AsyncGenerator<Bytes> {
  const { timestamp, meta } = payload;
  const [salt, iv] = [randomBytes(PASSWORD_SALT_BYTES), randomBytes(BACKUP_ENCRYPTION_IV_BYTES)];
  const key = await pbkdf2(password, salt, CLOUD_BACKUP_PBKDF2_ITERATIONS);
  const hash = sha256.create();
  const sealed = sealPieces({ key, iv }, encodeUtf8(historyPieces(payload)));
  yield utf8(`{"version":1,"saltB64":"${toBase64(salt)}","ivB64":"${toBase64(iv)}","ciphertextB64":"`);
  yield* encodeBase64(tap((piece) => hash.update(piece), sealed));
  const checksum = toHex(hash.digest()).slice(0, 16);
  yield utf8(`","timestamp":${timestamp},"messageCount":${meta.messageCount},"checksum":"${checksum}"}`);
}

async function* uploadOf(payload: CloudBackupPayload, password: string): AsyncGenerator<Bytes> {
  const { did, timestamp, meta } = payload;
  const head = JSON.stringify({ did: normalizeDid(did), timestamp, messageCount: meta.messageCount }).slice(0, -1);
  yield utf8(`${head},"envelopeB64":"`);
  yield* encodeBase64(envelopeOf(payload, password));
  yield utf8('"}');
}

/** Returns the body of the upload and its SHA-256, which is the backup's id. `checkAccount` throws if the user has signed out. */
export async function packUpload(payload: CloudBackupPayload, password: string, checkAccount: () => void) {
  const hash = sha256.create();
  const look = (piece: Bytes) => {
    checkAccount();
    hash.update(piece);
  };
  const body = await blobOf(tap(look, uploadOf(payload, password)));
  return { body: new Blob([body], { type: 'application/json' }), hashHex: toHex(hash.digest()) };
}

/** Reads the object with the encrypted history from an uploaded backup. In the upload, this object may be encoded as base64. */
async function openUpload(file: Blob): Promise<Opened | null> {
  const open = await openObject(file, 'ciphertextB64');
  const envelope = readFields(open?.fields.envelope);
  if (open && envelope) return { fields: envelope, longText: open.longText };
  const packed = await openObject(file, 'envelopeB64');
  const inner = packed && (await decodeBase64(packed.longText));
  return inner && openObject(inner, 'ciphertextB64');
}

/** Decrypts a backup to its JSON text. Null if the password is wrong or the file is damaged, which cannot be told apart. */
export async function openBackup(file: Blob, password: string): Promise<AsyncIterable<string> | null> {
  const envelope = await openUpload(file);
  const sealed = envelope && (await decodeBase64(envelope.longText));
  const [salt, iv] = ['saltB64', 'ivB64'].map((name) => fromBase64(readText(envelope?.fields[name]) ?? ''));
  if (
    envelope?.fields.version !== 1 ||
    salt?.length !== PASSWORD_SALT_BYTES ||
    iv?.length !== BACKUP_ENCRYPTION_IV_BYTES ||
    !sealed
  )
    return null;
  const text = await openPieces({ key: await pbkdf2(password, salt, CLOUD_BACKUP_PBKDF2_ITERATIONS), iv }, sealed);
  return text && decodeUtf8(text);
}
