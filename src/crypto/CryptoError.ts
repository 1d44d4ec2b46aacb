/** How the crypto worker says no. Whoever decides by a failure reads its code; the text is for `errorMessageFor` and the log. */
import { readFields, readNumber, readText } from '../foundation/readers';

export type CryptoCode =
  /** The message was read before. */
  | 'repeat'
  /** Nothing here could open it: no session with its sender, or no key of theirs in that group. */
  | 'no session'
  /** What was given fits no key, now or later. */
  | 'unreadable'
  /** A group message that is older than the key that was handed out: it never opens, and its writer is asked for the text. */
  | 'older'
  /** The peer has published no keys that hold, or the gateway does not say. */
  | 'no keys'
  /** The user has to give another password, key or file. */
  | 'refused'
  /** The core itself failed. */
  | 'broken'
  /** What is stored of the account opens only with its seed, which lies in the vault. */
  | 'locked';

/** Every way in which the core and a look-up of keys may fail. None of these quotes what was given. */
const CODES = {
  'session not established': 'no session',
  'duplicate message rejected': 'repeat',
  'skipped-key window exceeded': 'unreadable',
  'signature verification failed': 'unreadable',
  'decryption failure or authentication tag mismatch': 'unreadable',
  'serialization failure': 'unreadable',
  'group key begins later': 'older',
  'handshake rejected: suite mismatch, no downgrade': 'unreadable',
  'prekey bundle invalid: unreadable': 'no keys',
  'prekey bundle invalid: another identity': 'no keys',
  'prekey bundle invalid: no one-time keys': 'no keys',
  'prekey bundle invalid: signature': 'no keys',
  'prekey bundle invalid: keys': 'no keys',
  'handshake rejected: backup passphrase too short (min 8)': 'refused',
  'handshake rejected: account passphrase too short (min 8)': 'refused',
  'handshake rejected: not an account key file': 'refused',
  'invalid key or nonce length': 'refused',
  'crypto engine missing': 'broken',
  'encryption failure': 'broken',
  NO_SESSION: 'no session',
  PEER_NO_KEYS: 'no keys',
  PREKEY_RATE: 'no keys',
  PREKEY_NETWORK: 'no keys',
  CRYPTO_STORED_IDENTITY_MISSING: 'locked',
  CRYPTO_STORAGE_KEY_MISSING: 'locked',
  CRYPTO_STORAGE_CORRUPTED: 'locked',
} as const satisfies Record<string, CryptoCode>;
export type FailureText = keyof typeof CODES | `PREKEY_HTTP:${number}`;

const isKnown = (text: string): text is keyof typeof CODES => Object.hasOwn(CODES, text);
const codeOfText = (text: FailureText): CryptoCode => (isKnown(text) ? CODES[text] : 'no keys');

export class CryptoError extends Error {
  declare readonly message: FailureText;
  readonly code: CryptoCode;
  /** How long the core was busy with a message, which may be long before anything in it is proven. */
  tookMs = 0;
  constructor(text: FailureText, code = codeOfText(text)) {
    super(text);
    this.code = code;
  }
}

/** Undefined when something else went wrong than what was asked: storage, a time limit, a worker that ended. */
export const codeOf = (error: unknown): CryptoCode | undefined =>
  error instanceof CryptoError ? error.code : undefined;

export const costOf = (error: unknown): number => (error instanceof CryptoError ? error.tookMs : 0);

/** It says something of what was asked, and any other tab would say the same. */
export const isAnswer = (error: unknown): boolean =>
  error instanceof CryptoError && error.code !== 'broken' && error.code !== 'locked';

/** As a worker tells it to its page and to other tabs. */
export const tellFailure = (error: unknown) => ({
  error: error instanceof Error ? error.message : String(error),
  code: codeOf(error) ?? null,
  tookMs: costOf(error),
});

const ALL_CODES = new Set<unknown>(Object.values(CODES));

export function readFailure(told: unknown, unsaid = 'crypto worker error'): Error {
  const { error, code, tookMs } = readFields(told) ?? {};
  const text = readText(error) || unsaid;
  if (!ALL_CODES.has(code)) return new Error(text);
  const failure = new CryptoError(text as FailureText, code as CryptoCode);
  failure.tookMs = readNumber(tookMs) ?? 0;
  return failure;
}
