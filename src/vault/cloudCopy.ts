/**
 * The account's encrypted copy at the gateway, filed under its handle: handle and password bring it back on any device. Uses
 * nothing of the page, so scripts can make accounts too.
 */
import { toHex, utf8 } from '../foundation/bytes';
import { normalizeQuorId } from '../foundation/did';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { readFields, readText, readTrimmed } from '../foundation/readers';
import type { Contact } from '../foundation/records';
import { buildEncryptedMigrationPayload, decryptMigrationPayload, type ParsedMigration } from './migrationLink';
import { stretchPassword } from './passwordBox';
import { deriveDidFromSeedHex, isValidMnemonic } from './seedDerivation';
import type { VaultData } from './vaultRecord';

/** Fixed for ever: the gateway compares what follows from it. */
const CLOUD_AUTH_SALT_LABEL = 'halvex/cloud-authkey/1:';
const REQUEST_LIMIT_MS = 10_000;

type Gateway = { httpBase: string; fetch?: typeof fetchWithTimeout };
export type CopiedAccount = Pick<VaultData, 'mnemonic' | 'quorId' | 'nickname' | 'quorSeedHex'>;
export type CloudCopy = ParsedMigration & { mnemonic: string };
export type NoCloudCopy = 'none' | 'wrong password' | 'too many tries' | 'unreachable' | 'invalid' | 'invalid key';

/** Stands for the password at the gateway, which never sees the password itself. */
export const deriveCloudAuthToken = async (quorId: string, password: string): Promise<string> =>
  toHex(await stretchPassword(password, utf8(CLOUD_AUTH_SALT_LABEL + normalizeQuorId(quorId))));

const post = ({ httpBase, fetch = fetchWithTimeout }: Gateway, path: string, body: object, headers = {}) =>
  fetch(
    `${httpBase}/quorid/vault/${path}`,
    { method: 'POST', headers: { 'Content-Type': 'application/json', ...headers }, body: JSON.stringify(body) },
    REQUEST_LIMIT_MS,
  );

/** `headers` prove who asks; a new account has no proof yet. Answers whether the gateway took the copy. */
export async function uploadCloudCopy(
  gateway: Gateway,
  { mnemonic, quorId, nickname, quorSeedHex }: CopiedAccount,
  contacts: readonly Contact[],
  password: string,
  headers: Record<string, string> = {},
): Promise<boolean> {
  if (!isValidMnemonic(mnemonic)) return false;
  const name = nickname || quorId;
  const body = {
    quor_id: normalizeQuorId(quorId),
    did: deriveDidFromSeedHex(quorSeedHex),
    nickname: name,
    auth_token: await deriveCloudAuthToken(quorId, password),
    encrypted_blob: await buildEncryptedMigrationPayload({
      mnemonic,
      quorId,
      nickname: name,
      contacts,
      passphrase: password,
    }),
  };
  return (await post(gateway, 'put', body, headers)).ok;
}

const REFUSALS: Readonly<Record<number, NoCloudCopy>> = { 404: 'none', 401: 'wrong password', 429: 'too many tries' };

/** Never fails. */
export async function fetchCloudCopy(
  gateway: Gateway,
  quorId: string,
  password: string,
): Promise<CloudCopy | NoCloudCopy> {
  const auth_token = await deriveCloudAuthToken(quorId, password);
  const answer = await post(gateway, 'fetch', { quor_id: normalizeQuorId(quorId), auth_token }).catch(() => null);
  if (!answer) return 'unreachable';
  if (!answer.ok) return REFUSALS[answer.status] ?? 'unreachable';
  const fields = readFields(await answer.json().catch(() => null));
  // The page of a hotel's network, or of a proxy, says nothing about the copy.
  if (!fields) return 'unreachable';
  const blob = readText(fields.encrypted_blob);
  if (fields.ok !== true || !blob) return 'invalid';
  const account = await decryptMigrationPayload(blob, password).catch(() => null);
  if (!account) return 'invalid';
  const { mnemonic, nickname = readTrimmed(fields.nickname, 100) } = account;
  return mnemonic && isValidMnemonic(mnemonic) ? { ...account, mnemonic, nickname } : 'invalid key';
}
