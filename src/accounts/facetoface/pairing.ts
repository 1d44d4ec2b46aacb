/**
 * The QR code that the old device shows and the new one scans, and the encryption by the secret in it. Anybody who scans the code has the
 * key of this one transfer.
 */
import { type Bytes, fromBase64, fromHex, randomBytes, toBase64, utf8 } from '../../foundation/bytes';
import { FACE_TO_FACE_TRANSFER_QR_CODE_PREFIX, isPairingUri } from '../isPairingUri';

/** The version of the link in the QR code by which an account moves to a new device. */
export const PAIRING_URI_VERSION = 'v1';
const MIN_ACCOUNT_TRANSFER_SECRET_LENGTH = 32;
const ACCOUNT_TRANSFER_ENCRYPTION_IV_BYTES = 12;

export type QuorSyncPairingInfo = {
  /** The id of this move of the account to another device, 16 hex digits. */
  pairId: string;
  /** The key that encrypts the account on its way to the new device, 64 hex digits. */
  sessionSecret: string;
  senderNickname: string;
  senderQuorId?: string;
  createdAt: number;
  /** The hash of the old device's certificate fingerprint. The new device connects to no other certificate. */
  certificateHash?: string;
};

export function buildPairingUri(info: QuorSyncPairingInfo): string {
  const query = new URLSearchParams({
    id: info.pairId,
    sec: info.sessionSecret,
    nick: info.senderNickname,
    qid: info.senderQuorId ?? '',
    ts: String(info.createdAt),
    ...(info.certificateHash && { cert: info.certificateHash }),
  });
  return `${FACE_TO_FACE_TRANSFER_QR_CODE_PREFIX}${PAIRING_URI_VERSION}/pair?${query}`;
}

/** Reads a scanned QR code. Null if it is no pairing code. Of the secret, only the length is checked here. */
export function parsePairingUri(text: string): QuorSyncPairingInfo | null {
  const link = text.trim();
  if (!isPairingUri(link)) return null;
  const [, query = ''] = /^[^?#]*\?([^#]*)/.exec(link) ?? [];
  const fields = new URLSearchParams(query);
  const pairId = fields.get('id');
  const sessionSecret = fields.get('sec') ?? '';
  if (!pairId || sessionSecret.length < MIN_ACCOUNT_TRANSFER_SECRET_LENGTH) return null;
  return {
    pairId,
    sessionSecret,
    senderNickname: fields.get('nick') || 'QuorUser',
    senderQuorId: fields.get('qid') || undefined,
    createdAt: Number.parseInt(fields.get('ts') ?? '', 10) || Date.now(),
    certificateHash: fields.get('cert') || undefined,
  };
}

export function syncKeyFromHex(hex: string): Bytes {
  const key = fromHex(hex.replace(/^0x/i, '').trim());
  if (key?.length !== 32) throw new Error('QuorSync requires a 256-bit hex sessionSecret');
  return key;
}

function subtleFor(task: string): SubtleCrypto {
  const { subtle } = globalThis.crypto ?? {};
  if (!subtle) throw new Error(`WebCrypto AES-GCM unavailable for QuorSync ${task}`);
  return subtle;
}

export async function encryptSyncText(plaintext: string, sessionSecret: string): Promise<string> {
  const subtle = subtleFor('encryption');
  const key = await subtle.importKey('raw', syncKeyFromHex(sessionSecret), 'AES-GCM', false, ['encrypt']);
  const iv = randomBytes(ACCOUNT_TRANSFER_ENCRYPTION_IV_BYTES);
  const sealed = new Uint8Array(await subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(plaintext)));
  const whole = new Uint8Array(iv.length + sealed.length);
  whole.set(iv);
  whole.set(sealed, iv.length);
  return toBase64(whole);
}

/** Decrypts a text from the other device. Throws if it was not encrypted with `sessionSecret`, which is in the QR code. */
export async function decryptSyncText(sealed: string, sessionSecret: string): Promise<string> {
  const subtle = subtleFor('decryption');
  const whole = fromBase64(sealed);
  if (!whole) throw new Error('QuorSync payload is not base64');
  if (whole.length <= ACCOUNT_TRANSFER_ENCRYPTION_IV_BYTES) throw new Error('QuorSync payload truncated');
  const key = await subtle.importKey('raw', syncKeyFromHex(sessionSecret), 'AES-GCM', false, ['decrypt']);
  const iv = whole.subarray(0, ACCOUNT_TRANSFER_ENCRYPTION_IV_BYTES);
  const plain = await subtle.decrypt(
    { name: 'AES-GCM', iv },
    key,
    whole.subarray(ACCOUNT_TRANSFER_ENCRYPTION_IV_BYTES),
  );
  return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(plain);
}
