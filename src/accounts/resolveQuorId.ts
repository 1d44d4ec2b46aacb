import type { Services } from '../foundation/app';
import { QUOR_DID_PREFIX, sameDid } from '../foundation/did';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { parsePayload } from '../vault/AccountMigration';

type Deps = Pick<Services, 'quorIdService' | 'accountVault'>;
export type ResolvedQuorId = { quorId: string; nickname: string };

/**
 * The handle of the account that the text opens: as the directory knows it now, else as this device does, else as the text says. Only
 * for somebody of whom the directory says that they have none it is made from the account itself: a handle that was made up
 * without an answer would take the place of the real one there. Null when the text opens no account.
 */
export async function resolveQuorId(
  text: string,
  { quorIdService, accountVault }: Deps,
): Promise<ResolvedQuorId | null> {
  const { mnemonic, legacyKeyHex, ...link } = (await parsePayload(text)) ?? {};
  // Brings the word list and the curves, which are not needed to show the gate.
  const { readSecret } = await import('../vault/readSecret');
  const keys = await readSecret(mnemonic ?? legacyKeyHex ?? '');
  if (!keys) return null;
  const { did, evmAddress } = keys;

  const listed = await quorIdService.handleOf(did).catch(() => undefined);
  if (listed) return listed;
  // A handle may be registered by the wallet's address, too.
  const known = quorIdService.lookupProfile(did) ?? (evmAddress ? quorIdService.lookupProfile(evmAddress) : null);
  if (known) return known;
  const hints = accountVault.getVaultHints();
  if (hints && sameDid(hints.did, did)) return hints;
  if (link.quorId) return { quorId: link.quorId, nickname: link.nickname ?? '' };
  if (listed === undefined) throw new ErrorForUser('gate.handleUnknown');
  const digits = did.slice(QUOR_DID_PREFIX.length);
  return { quorId: quorIdService.deriveDefaultQuorId(did), nickname: `QuorUser-${digits.slice(0, 4)}` };
}
