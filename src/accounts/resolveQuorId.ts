import type { Services } from '../foundation/app';
import { QUOR_DID_PREFIX, sameDid } from '../foundation/did';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { parsePayload } from '../vault/AccountMigration';

type Deps = Pick<Services, 'quorIdService' | 'accountVault'>;
export type ResolvedQuorId = { quorId: string; nickname: string };

/**
 * Finds the handle of the account that a recovery phrase, key or link opens: in the directory, or else on this device or in the link. Makes
 * up a handle if the directory says that the account has none. Throws if the directory does not answer, because a made-up handle would
 * replace the real one there. Null if the text opens no account.
 */
export async function resolveQuorId(
  text: string,
  { quorIdService, accountVault }: Deps,
): Promise<ResolvedQuorId | null> {
  const { mnemonic, legacyKeyHex, ...link } = (await parsePayload(text)) ?? {};
  // Load `readSecret` on demand, because the word list of recovery phrases and the elliptic curves are large.
  const { readSecret } = await import('../vault/readSecret');
  const keys = await readSecret(mnemonic ?? legacyKeyHex ?? '');
  if (!keys) return null;
  const { did, evmAddress } = keys;

  const listed = await quorIdService.handleOf(did).catch(() => undefined);
  if (listed) return listed;
  // The directory has named no handle, so use the one that this device has stored for the account, or else the one in the link.
  const known = quorIdService.lookupProfile(did) ?? (evmAddress ? quorIdService.lookupProfile(evmAddress) : null);
  if (known) return known;
  const hints = accountVault.getVaultHints();
  if (hints && sameDid(hints.did, did)) return hints;
  if (link.quorId) return { quorId: link.quorId, nickname: link.nickname ?? '' };
  if (listed === undefined) throw new ErrorForUser('gate.handleUnknown');
  const digits = did.slice(QUOR_DID_PREFIX.length);
  return { quorId: quorIdService.deriveDefaultQuorId(did), nickname: `QuorUser-${digits.slice(0, 4)}` };
}
