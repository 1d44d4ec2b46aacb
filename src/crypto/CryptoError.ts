/**
 * Errors of the crypto worker. Code that reacts to an error reads its `code`. The text is for `errorMessageFor` and for
 * log messages.
 */
import { readFields, readNumber, readText } from '../foundation/readers';

export type CryptoCode =
  /** This message was already decrypted: it is a duplicate. */
  | 'repeat'
  /** This device has no session with the sender, or not the sender's key for the group of this message. */
  | 'no session'
  /**
   * The message or file cannot be decrypted: it is damaged or forged, its key was deleted, or the user's password for the file is wrong.
   */
  | 'unreadable'
  /**
   * The group message was sent before the first message that the received sender key can decrypt. So the writer's app
   * is asked to send it again.
   */
  | 'older'
  /** The peer has published no valid keys, or the gateway did not answer. */
  | 'no keys'
  /** The password that the user has given is too short, the key is malformed, or the file is of the wrong kind. They can try another one. */
  | 'refused'
  /** The crypto core has no account yet, or failed for an unexpected reason. */
  | 'broken'
  /**
   * No account is stored, or the stored one can only be decrypted with its seed. The app has the seed only after the user has entered
   * their password.
   */
  | 'locked';

/**
 * All error texts of the crypto core and of key lookups. None of them quotes the input, which may contain keys or
 * messages.
 */
const CRYPTO_ERROR_CODE_BY_ERROR_TEXT = {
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
export type FailureText = keyof typeof CRYPTO_ERROR_CODE_BY_ERROR_TEXT | `PREKEY_HTTP:${number}`;

const isKnown = (text: string): text is keyof typeof CRYPTO_ERROR_CODE_BY_ERROR_TEXT =>
  Object.hasOwn(CRYPTO_ERROR_CODE_BY_ERROR_TEXT, text);
const codeOfText = (text: FailureText): CryptoCode =>
  isKnown(text) ? CRYPTO_ERROR_CODE_BY_ERROR_TEXT[text] : 'no keys';

export class CryptoError extends Error {
  declare readonly message: FailureText;
  readonly code: CryptoCode;
  /**
   * How long it took to decrypt the message that caused this error, in milliseconds. A sender whose messages take long
   * has to wait for other senders, even if all these messages are refused.
   */
  tookMs = 0;
  constructor(text: FailureText, code = codeOfText(text)) {
    super(text);
    this.code = code;
  }
}

/**
 * The code of a crypto error. Undefined for errors of other kinds: storage failed, a request timed out, or a worker
 * ended.
 */
export const codeOf = (error: unknown): CryptoCode | undefined =>
  error instanceof CryptoError ? error.code : undefined;

export const decryptingMsOf = (error: unknown): number => (error instanceof CryptoError ? error.tookMs : 0);

/** Whether the request would fail in any other tab, too, because its content is wrong or the peer's keys cannot be fetched. */
export const isRequestError = (error: unknown): boolean =>
  error instanceof CryptoError && error.code !== 'broken' && error.code !== 'locked';

/** The error in the form in which a worker sends it to its page and to other tabs. */
export const encodeFailure = (error: unknown) => ({
  error: error instanceof Error ? error.message : String(error),
  code: codeOf(error) ?? null,
  tookMs: decryptingMsOf(error),
});

const KNOWN_CRYPTO_ERROR_CODES = new Set<unknown>(Object.values(CRYPTO_ERROR_CODE_BY_ERROR_TEXT));

export function readFailure(told: unknown, unsaid = 'crypto worker error'): Error {
  const { error, code, tookMs } = readFields(told) ?? {};
  const text = readText(error) || unsaid;
  if (!KNOWN_CRYPTO_ERROR_CODES.has(code)) return new Error(text);
  const failure = new CryptoError(text as FailureText, code as CryptoCode);
  failure.tookMs = readNumber(tookMs) ?? 0;
  return failure;
}
