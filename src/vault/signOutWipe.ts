/** Signing out: deletes the account's data in all tabs. The encrypted vault stays, so the user can sign in again with the password. */
import type { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import { endAccountElsewhere, withAccountLock } from '../crypto/endAccountElsewhere';
import type { AccountVault } from './AccountVault';
import { type ClearAccount, raceWithTimeout } from './clearAccount';

/** Wait long for a busy crypto worker: without the account's private key, the contact list cannot be encrypted, and signing out fails. */
const SIGN_OUT_FAILS_WITHOUT_PRIVATE_KEY_AFTER_MS = 10_000;
const STOP_APP_BEFORE_SIGN_OUT_TIMEOUT_MS = 10_000;

/** Stores unsaved data and stops the signed-in app in this tab. Returns a function that starts it again. */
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
  /** True to delete the vault, too, so that the password does not bring the account back on this device. */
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
    /**
     * Signs out. Returns false if the contact list could not be stored for the next sign-in; then nothing was deleted, and the account is
     * still signed in. Never throws.
     */
    async signOutWipe({ cryptoClient, wipeVault = false }: Options = {}): Promise<boolean> {
      if (wipeVault) {
        await raceWithTimeout(stopSession(), STOP_APP_BEFORE_SIGN_OUT_TIMEOUT_MS);
        return endAccountElsewhere(erase);
      }
      const seedHex = await raceWithTimeout(
        cryptoClient?.exportPrivateKey(),
        SIGN_OUT_FAILS_WITHOUT_PRIVATE_KEY_AFTER_MS,
      );
      if (!seedHex || !accountVault.hasVault()) return false;
      const resume = await raceWithTimeout(stopSession(), STOP_APP_BEFORE_SIGN_OUT_TIMEOUT_MS);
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

    /** Runs at each start of the app. If nobody is signed in, deletes what an interrupted sign-in or sign-out may have left. */
    finishSignOut: (): Promise<void> =>
      withAccountLock(async () => {
        if (accountVault.isErased()) await erase();
        else if (accountVault.hasRemnants()) await clearAccount();
      }),
  };
}

export type SignOutWipe = ReturnType<typeof createSignOutWipe>;
