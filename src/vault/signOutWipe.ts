/** Signing out: the account leaves this device, in every tab. Its vault stays, locked, and the password brings it back. */
import type { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import { aloneOnDevice, endAccountElsewhere } from '../crypto/endAccountElsewhere';
import type { AccountVault } from './AccountVault';
import { type ClearAccount, raceWithTimeout } from './clearAccount';

/** A worker that is busy takes its time; without the key there is no way back, and nothing is cleared. */
const KEY_LIMIT_MS = 10_000;
const STOP_LIMIT_MS = 10_000;

/** Ends the session of this tab and stores what it had to store. The answer starts one again. */
export type StopSession = () => Promise<() => void>;

type Deps = {
  accountVault: Pick<
    AccountVault,
    'hasVault' | 'hasRemnants' | 'isErased' | 'sealPeople' | 'lock' | 'eraseVault' | 'wipeVault'
  >;
  stopSession: StopSession;
  clearAccount: ClearAccount;
};
type Options = {
  cryptoClient?: Pick<CryptoWorkerClient, 'exportPrivateKey'>;
  /** The account cannot be unlocked here afterwards. */
  wipeVault?: boolean;
};

export function createSignOutWipe({ accountVault, stopSession, clearAccount }: Deps) {
  async function erase(): Promise<true> {
    accountVault.eraseVault();
    await clearAccount({ everything: true });
    accountVault.wipeVault();
    return true;
  }

  return {
    /** Never fails. False when the account could not be sealed: it is still signed in then, and nothing is gone. */
    async signOutWipe({ cryptoClient, wipeVault = false }: Options = {}): Promise<boolean> {
      if (wipeVault) {
        await raceWithTimeout(stopSession(), STOP_LIMIT_MS);
        return endAccountElsewhere(erase);
      }
      const seedHex = await raceWithTimeout(cryptoClient?.exportPrivateKey(), KEY_LIMIT_MS);
      if (!seedHex || !accountVault.hasVault()) return false;
      const resume = await raceWithTimeout(stopSession(), STOP_LIMIT_MS);
      return endAccountElsewhere(async () => {
        if (!(await accountVault.sealPeople(seedHex).catch(() => false))) {
          resume?.();
          return false;
        }
        accountVault.lock();
        await clearAccount();
        return true;
      });
    },

    /** At each start: a page that ended while somebody signed out, or in, has left something behind. */
    finishSignOut: (): Promise<void> =>
      aloneOnDevice(async () => {
        if (accountVault.isErased()) await erase();
        else if (accountVault.hasRemnants()) await clearAccount();
      }),
  };
}

export type SignOutWipe = ReturnType<typeof createSignOutWipe>;
