/**
 * The encrypted copy of the recovery phrase at the gateway. With handle and password, the user can restore the account from it on any
 * device. Does not need a browser page, so scripts can create accounts, too.
 */
import { toHex, utf8 } from '../foundation/bytes';
import { sameDid } from '../foundation/did';
import { normalizeQuorId } from '../foundation/handle';
import { readText, readTime, readTrimmed } from '../foundation/readers';
import type { Contact, Did } from '../foundation/records';
import { askGateway, fieldsOf, type Gateway, type PhraseCopy } from './accountRequests';
import { buildEncryptedMigrationPayload, decryptMigrationPayload, type ParsedMigration } from './migrationLink';
import { stretchPassword } from './passwordBox';
import { deriveDid, deriveDidFromSeedHex, isValidMnemonic } from './seedDerivation';
import type { VaultData } from './vaultRecord';

/** This salt must never change, because the gateway compares tokens that are derived with it. */
const SALT_PREFIX_FOR_TOKEN_DERIVED_FROM_ACCOUNT_PASSWORD = 'halvex/cloud-authkey/1:';

export type CopiedAccount = Pick<VaultData, 'mnemonic' | 'quorId' | 'nickname' | 'quorSeedHex'>;
export type CloudCopy = ParsedMigration & { mnemonic: string; passwordSetAt: number };
export type NoCloudCopy = 'none' | 'wrong password' | 'too many tries' | 'unreachable' | 'invalid' | 'invalid key';

/** Derives the token that proves the password to the gateway, which never sees the password itself. */
export const deriveCloudAuthToken = async (quorId: string, password: string): Promise<string> =>
  toHex(
    await stretchPassword(
      password,
      utf8(SALT_PREFIX_FOR_TOKEN_DERIVED_FROM_ACCOUNT_PASSWORD + normalizeQuorId(quorId)),
    ),
  );

/** Encrypts the recovery phrase for the gateway. `contacts` are only included for gateways that cannot store contact lists. */
export const makePhraseCopy = async (
  { mnemonic, quorId, nickname, quorSeedHex }: CopiedAccount,
  password: string,
  { passwordSetAt, contacts }: { passwordSetAt: number; contacts?: readonly Contact[] },
): Promise<PhraseCopy> => {
  const name = nickname || quorId;
  const [auth_token, encrypted_blob] = await Promise.all([
    deriveCloudAuthToken(quorId, password),
    buildEncryptedMigrationPayload({ mnemonic, quorId, nickname: name, contacts, passphrase: password }),
  ]);
  const did = deriveDidFromSeedHex(quorSeedHex);
  return {
    quor_id: normalizeQuorId(quorId),
    did,
    nickname: name,
    auth_token,
    encrypted_blob,
    password_set_at: passwordSetAt,
  };
};

const REFUSAL_BY_STATUS: Readonly<Record<number, NoCloudCopy>> = {
  404: 'none',
  401: 'wrong password',
  429: 'too many tries',
};

/**
 * Downloads the copy of the recovery phrase from the gateway and decrypts it. Never throws, but returns the reason of a
 * failure.
 */
export async function fetchCloudCopy(
  gateway: Gateway,
  quorId: string,
  password: string,
): Promise<CloudCopy | NoCloudCopy> {
  const auth_token = await deriveCloudAuthToken(quorId, password);
  const answer = await askGateway(gateway, 'fetch', { quor_id: normalizeQuorId(quorId), auth_token }).catch(() => null);
  if (!answer) return 'unreachable';
  if (!answer.ok) return REFUSAL_BY_STATUS[answer.status] ?? 'unreachable';
  const fields = await fieldsOf<'POST /quorid/vault/fetch'>(answer);
  if (!fields) return 'unreachable';
  const blob = readText(fields.encrypted_blob);
  if (fields.ok !== true || !blob) return 'invalid';
  const account = await decryptMigrationPayload(blob, password).catch(() => null);
  if (!account) return 'invalid';
  const { mnemonic, nickname = readTrimmed(fields.nickname, 100) } = account;
  if (!mnemonic || !isValidMnemonic(mnemonic)) return 'invalid key';
  return { ...account, mnemonic, nickname, passwordSetAt: readTime(fields.password_set_at) ?? 0 };
}

/**
 * Fetches the encrypted recovery phrase only if it belongs to this account. Somebody else may have had the handle before, with the same
 * password.
 */
export async function fetchOwnCopy(
  gateway: Gateway,
  { did, quorId }: { did: Did; quorId: string },
  password: string,
): Promise<CloudCopy | NoCloudCopy> {
  const copy = await fetchCloudCopy(gateway, quorId, password);
  return typeof copy === 'string' || sameDid(await deriveDid(copy.mnemonic), did) ? copy : 'invalid key';
}
