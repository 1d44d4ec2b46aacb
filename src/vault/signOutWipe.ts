/** Signing out: the account leaves this device, in every tab. Its vault stays, locked, and the password brings it back. */
import type { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import { endAccountElsewhere } from '../crypto/endAccountElsewhere';
import type { AccountVault } from './AccountVault';
import { type ClearAccount, raceWithTimeout } from './clearAccount';

const KEY_LIMIT_MS = 1_200;
const STOP_LIMIT_MS = 2_000;

/** Ends the session of this tab and stores what it had to store. The answer starts one again. */
export type StopSession = () => Promise<() => void>;

type Deps = {
  accountVault: Pick<AccountVault, 'keepContacts' | 'lock' | 'wipeVault'>;
  stopSession: StopSession;
  clearAccount: ClearAccount;
};
type Options = {
  cryptoClient?: Pick<CryptoWorkerClient, 'exportPrivateKey' | 'terminate'>;
  /** The account cannot be unlocked here afterwards. */
  wipeVault?: boolean;
};

export function createSignOutWipe({ accountVault, stopSession, clearAccount }: Deps) {
  /** Never fails. The page reloads afterwards. */
  return async ({ cryptoClient, wipeVault = false }: Options = {}): Promise<void> => {
    const seedHex = wipeVault ? undefined : await raceWithTimeout(cryptoClient?.exportPrivateKey(), KEY_LIMIT_MS);
    await raceWithTimeout(stopSession(), STOP_LIMIT_MS);
    cryptoClient?.terminate();
    await endAccountElsewhere(async () => {
      if (seedHex) await raceWithTimeout(accountVault.keepContacts(seedHex), STOP_LIMIT_MS);
      if (wipeVault) accountVault.wipeVault();
      else accountVault.lock();
      await clearAccount();
    });
  };
}

export type SignOutWipe = ReturnType<typeof createSignOutWipe>;
