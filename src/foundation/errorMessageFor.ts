/** Turns any error into a sentence for the user, in their language. Error codes and technical English are never shown. */
import { ErrorForUser } from './ErrorForUser';
import { entryOf } from './entryOf';
import type { TextKey } from './texts/catalogs';
import { translate } from './translate';

/** Texts for error messages that match exactly, such as codes of the crypto worker and refusals of the gateway. */
const ERROR_TEXT_KEYS: ReadonlyMap<string, TextKey> = new Map([
  ['QUOTA_BLOCKED', 'media.quotaBlocked'],
  ['PEER_NO_KEYS', 'cryptoErr.peerNoKeys'],
  ['PREKEY_RATE', 'cryptoErr.prekeyRate'],
  ['PREKEY_NETWORK', 'cryptoErr.prekeyNetwork'],
  ['ENGINE_MISSING', 'cryptoErr.engineMissing'],
  ['NO_SESSION', 'cryptoErr.noSession'],
  ['crypto engine missing', 'cryptoErr.engineMissing'],
  ['your room for files is used up', 'gatewayErr.ownFilesFull'],
  ['the gateway has no room left', 'gatewayErr.gatewayFull'],
  ['invalid hex', 'media.loadFail'],
  ['media_v1 cids/ivs length mismatch', 'media.loadFail'],
  ['encryption failure', 'cryptoErr.encryptFail'],
  ['decryption failure or authentication tag mismatch', 'cryptoErr.decryptFail'],
  ['invalid key or nonce length', 'cryptoErr.invalidLength'],
  ['HKDF key expansion failure', 'cryptoErr.hkdfFail'],
  ['signature verification failed', 'cryptoErr.signatureInvalid'],
  ['duplicate message rejected', 'cryptoErr.duplicateMessage'],
  ['skipped-key window exceeded', 'cryptoErr.skipExceeded'],
  ['session not established', 'cryptoErr.noSession'],
  ['ML-KEM operation failed', 'cryptoErr.kemFail'],
  ['serialization failure', 'cryptoErr.serializeFail'],
  ['handshake rejected: backup passphrase too short (min 8)', 'cryptoErr.passphraseShort'],
  ['handshake rejected: account passphrase too short (min 8)', 'cryptoErr.passphraseShort'],
  ['handshake rejected: not an account key file', 'cryptoErr.notAccountKey'],
  ['handshake rejected: suite mismatch, no downgrade', 'cryptoErr.suiteMismatch'],
  ['No valid mnemonic or private key found in migration payload', 'account.badPrivkey'],
  ['RESET_SESSION_ENVELOPE', 'safety.resetFail'],
]);

/**
 * Texts by the name of an error. "NotFoundError" and "NotReadableError" also occur for cameras, but code that opens a camera has its own
 * texts for them.
 */
const ERROR_NAME_TEXT_KEYS: Readonly<Record<string, TextKey>> = {
  QuotaExceededError: 'common.storageFull',
  NotFoundError: 'common.unreadable',
  NotReadableError: 'common.unreadable',
};

/** Texts for errors whose message, in lower case, contains one of these parts. The first match counts. */
const ERROR_PART_TEXT_KEYS: readonly [needle: string, key: TextKey][] = [
  ['passphrase too short', 'cryptoErr.passphraseShort'],
  ['not an account key file', 'cryptoErr.notAccountKey'],
  ['authentication tag mismatch', 'cryptoErr.decryptFail'],
  ['decryption failure', 'cryptoErr.decryptFail'],
  ['suite mismatch', 'cryptoErr.suiteMismatch'],
  // Error messages of `JSON.parse`. They are recognised by their text, because some code passes on only the message of an error.
  ['unexpected token', 'cryptoErr.badJson'],
  ['is not valid json', 'cryptoErr.badJson'],
];

/**
 * Patterns of technical error messages, which are not shown to users. Every message without a Chinese character counts as technical,
 * because messages for users are either an `ErrorForUser` or in Chinese.
 */
const PATTERNS_OF_ERRORS_HIDDEN_FROM_USERS = [
  /^[A-Z][A-Z0-9_]{2,}$/,
  /^(handshake rejected|prekey bundle invalid|encryption failure|decryption failure)/i,
  /session not|fetch failed|typeerror|referenceerror|networkerror|failed to fetch/i,
  /^\P{Script=Han}*$/u,
];

const messageOf = (error: unknown): string => {
  const message = error instanceof Error ? error.message : error;
  return typeof message === 'string' ? message.trim() : '';
};

/** The sentence to show for an error. If the error is unknown, this is the text `fallbackKey`, which says what has failed. */
export function errorMessageFor(error: unknown, fallbackKey: TextKey): string {
  if (error instanceof ErrorForUser) return error.message;
  const named = entryOf(ERROR_NAME_TEXT_KEYS, (error as Error | null)?.name);
  if (named) return translate(named);
  const message = messageOf(error);
  const known = ERROR_TEXT_KEYS.get(message);
  if (known) return translate(known);

  const [, prekeyStatus] = /^PREKEY_HTTP:(\d+)/i.exec(message) ?? [];
  if (prekeyStatus) return translate('cryptoErr.prekeyHttp', { status: prekeyStatus });
  const [, blobStatus] = /^blob (\d+)/i.exec(message) ?? [];
  if (blobStatus) return translate('media.blobHttp', { status: blobStatus });

  const lower = message.toLowerCase();
  const needle = ERROR_PART_TEXT_KEYS.find(([part]) => lower.includes(part));
  const key = error instanceof SyntaxError ? 'cryptoErr.badJson' : needle?.[1];
  // A JSON error only concerns the user in the account transfer, where it is about the file that they have chosen.
  if (key && (key !== 'cryptoErr.badJson' || fallbackKey.startsWith('account.'))) return translate(key);
  if (key || !message || PATTERNS_OF_ERRORS_HIDDEN_FROM_USERS.some((pattern) => pattern.test(message)))
    return translate(fallbackKey);
  return message;
}
