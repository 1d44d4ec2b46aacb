import type { Services } from '../../foundation/app';
import type { Did } from '../../foundation/records';

/** The handle that the user has chosen, or else one made from the DID. */
export const ownQuorId = ({ accountVault, quorIdService }: Services, did: Did): string =>
  accountVault.getUnlockedData()?.quorId ||
  accountVault.getVaultHints()?.quorId ||
  quorIdService.lookupQuorIdByDid(did) ||
  quorIdService.deriveDefaultQuorId(did);
