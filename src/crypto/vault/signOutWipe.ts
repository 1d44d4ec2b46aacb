/** Clears the signed-in account from this device, in every tab. The vault stays, locked, unless it is to go too. */
import type { CryptoWorkerClient } from '../CryptoWorkerClient';

/** Never fails. The page reloads afterwards. */
export type SignOutWipe = (options?: {
  cryptoClient?: Pick<CryptoWorkerClient, 'terminate'>;
  wipeVault?: boolean;
}) => Promise<void>;
