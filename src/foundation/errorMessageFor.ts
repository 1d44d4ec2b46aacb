/** What a user reads when something failed: never a code, and never another program's English. */
import { ErrorForUser } from './ErrorForUser';
import { entryOf } from './entryOf';
import type { TextKey } from './texts/catalogs';
import { translate } from './translate';

/** Messages known word for word: codes of the crypto worker, sentences of the crypto core and the media reader. */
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

/** By its name. The last two are said of files; whoever asks for a camera has words of their own for them. */
const NAMED_ERRORS: Readonly<Record<string, TextKey>> = {
  QuotaExceededError: 'common.storageFull',
  NotFoundError: 'common.unreadable',
  NotReadableError: 'common.unreadable',
};

/** Parts of a message, in lower case. The first one found decides. */
const ERROR_TEXT_NEEDLES: readonly [needle: string, key: TextKey][] = [
  ['passphrase too short', 'cryptoErr.passphraseShort'],
  ['not an account key file', 'cryptoErr.notAccountKey'],
  ['authentication tag mismatch', 'cryptoErr.decryptFail'],
  ['decryption failure', 'cryptoErr.decryptFail'],
  ['suite mismatch', 'cryptoErr.suiteMismatch'],
  // How a failed JSON.parse reads when only its text is left.
  ['unexpected token', 'cryptoErr.badJson'],
  ['is not valid json', 'cryptoErr.badJson'],
];

/** Any of these marks a message that was not written for users: theirs are an `ErrorForUser`, or a Chinese sentence. */
const TECHNICAL = [
  /^[A-Z][A-Z0-9_]{2,}$/,
  /^(handshake rejected|prekey bundle invalid|encryption failure|decryption failure)/i,
  /session not|fetch failed|typeerror|referenceerror|networkerror|failed to fetch/i,
  /^\P{Script=Han}*$/u,
];

const messageOf = (error: unknown): string => {
  const message = error instanceof Error ? error.message : error;
  return typeof message === 'string' ? message.trim() : '';
};

/** `fallbackKey` names the text that says which operation failed. */
export function errorMessageFor(error: unknown, fallbackKey: TextKey): string {
  if (error instanceof ErrorForUser) return error.message;
  const named = entryOf(NAMED_ERRORS, (error as Error | null)?.name);
  if (named) return translate(named);
  const message = messageOf(error);
  const known = ERROR_TEXT_KEYS.get(message);
  if (known) return translate(known);

  const [, prekeyStatus] = /^PREKEY_HTTP:(\d+)/i.exec(message) ?? [];
  if (prekeyStatus) return translate('cryptoErr.prekeyHttp', { status: prekeyStatus });
  const [, blobStatus] = /^blob (\d+)/i.exec(message) ?? [];
  if (blobStatus) return translate('media.blobHttp', { status: blobStatus });

  const lower = message.toLowerCase();
  const needle = ERROR_TEXT_NEEDLES.find(([part]) => lower.includes(part));
  const key = error instanceof SyntaxError ? 'cryptoErr.badJson' : needle?.[1];
  // Only the account transfer reads files that the user picked as JSON.
  if (key && (key !== 'cryptoErr.badJson' || fallbackKey.startsWith('account.'))) return translate(key);
  if (key || !message || TECHNICAL.some((pattern) => pattern.test(message))) return translate(fallbackKey);
  return message;
}
