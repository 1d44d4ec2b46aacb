import type { Services, Store } from '../foundation/app';
import { QUOR_DID_PREFIX } from '../foundation/did';
import { parsePayload } from '../vault/AccountMigration';

type Deps = Pick<Services, 'quorIdService' | 'accountVault'>;
export type ResolvedQuorId = { quorId: string; nickname: string };

/**
 * The handle of the account that the text opens: as this device knows it, else as the directory does, else as the text says,
 * else one made from the account itself. Null when the text opens none.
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

  // Older versions registered the wallet's address.
  const known = quorIdService.lookupProfile(did) ?? (evmAddress ? quorIdService.lookupProfile(evmAddress) : null);
  if (known) return known;
  const hints = accountVault.getVaultHints();
  const isInVault = !hints?.evmAddress || hints.evmAddress.toLowerCase() === evmAddress.toLowerCase();
  if (hints && isInVault) return hints;
  const listed = await quorIdService.lookupQuorIdByDidRemote(did);
  if (listed) return listed;
  if (link.quorId) return { quorId: link.quorId, nickname: link.nickname ?? '' };
  const digits = did.slice(QUOR_DID_PREFIX.length);
  return { quorId: quorIdService.deriveDefaultQuorId(did), nickname: `QuorUser-${digits.slice(0, 4)}` };
}

/**
 * The same for an account that is about to arrive here. Null while the directory cannot be asked: a handle made up meanwhile would
 * take the place of the real one there.
 */
export async function quorIdOfArriving(
  secret: string,
  { store, services }: { store: Store; services: Deps },
): Promise<ResolvedQuorId | null> {
  const found = await resolveQuorId(secret, services);
  const { readSecret } = await import('../vault/readSecret');
  const keys = await readSecret(secret);
  const isMadeUp = keys !== null && found?.quorId === services.quorIdService.deriveDefaultQuorId(keys.did);
  return isMadeUp && store.get().gatewayStatus !== 'ok' ? null : found;
}
