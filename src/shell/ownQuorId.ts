import type { Services } from '../foundation/app';
import type { Did } from '../foundation/records';

/** The handle by which others find the user: the chosen one, else one made from the DID. */
export const ownQuorId = (
  { accountVault, quorIdService }: Pick<Services, 'accountVault' | 'quorIdService'>,
  did: Did,
): string =>
  accountVault.getUnlockedData()?.quorId ||
  quorIdService.lookupQuorIdByDid(did) ||
  accountVault.getVaultHints()?.quorId ||
  quorIdService.deriveDefaultQuorId(did);
