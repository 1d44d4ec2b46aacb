/**
 * The phrase's copy at the gateway, filed under the handle: handle and password bring the account back on any device. Uses nothing
 * of the page, so scripts can make accounts too.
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

/** Fixed for ever: the gateway compares what follows from it. */
const CLOUD_AUTH_SALT_LABEL = 'halvex/cloud-authkey/1:';

export type CopiedAccount = Pick<VaultData, 'mnemonic' | 'quorId' | 'nickname' | 'quorSeedHex'>;
export type CloudCopy = ParsedMigration & { mnemonic: string; passwordSetAt: number };
export type NoCloudCopy = 'none' | 'wrong password' | 'too many tries' | 'unreachable' | 'invalid' | 'invalid key';

/** Stands for the password at the gateway, which never sees the password itself. */
export const deriveCloudAuthToken = async (quorId: string, password: string): Promise<string> =>
  toHex(await stretchPassword(password, utf8(CLOUD_AUTH_SALT_LABEL + normalizeQuorId(quorId))));

/** `contacts` go along where the gateway keeps nobody's people. */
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

const REFUSALS: Readonly<Record<number, NoCloudCopy>> = { 404: 'none', 401: 'wrong password', 429: 'too many tries' };

/** Never fails. */
export async function fetchCloudCopy(
  gateway: Gateway,
  quorId: string,
  password: string,
): Promise<CloudCopy | NoCloudCopy> {
  const auth_token = await deriveCloudAuthToken(quorId, password);
  const answer = await askGateway(gateway, 'fetch', { quor_id: normalizeQuorId(quorId), auth_token }).catch(() => null);
  if (!answer) return 'unreachable';
  if (!answer.ok) return REFUSALS[answer.status] ?? 'unreachable';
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

/** Of this very account: somebody else may have had its handle, and the same password. */
export async function fetchOwnCopy(
  gateway: Gateway,
  { did, quorId }: { did: Did; quorId: string },
  password: string,
): Promise<CloudCopy | NoCloudCopy> {
  const copy = await fetchCloudCopy(gateway, quorId, password);
  return typeof copy === 'string' || sameDid(await deriveDid(copy.mnemonic), did) ? copy : 'invalid key';
}
