/**
 * The one way in which an account arrives on this device: made in the gate, restored, or scanned from another phone. What
 * ran stops in every tab, and nothing of another account stays.
 */
import { CryptoWorkerClient } from '../crypto/CryptoWorkerClient';
import { endAccountElsewhere } from '../crypto/endAccountElsewhere';
import { normalizeQuorId, sameDid } from '../foundation/did';
import { resolveHttpBase } from '../foundation/origin';
import type { Did } from '../foundation/records';
import type { AccountPort, AccountVault } from './AccountVault';
import type { ClearAccount } from './clearAccount';
import type { CarriedContact } from './migrationLink';
import type { StopSession } from './signOutWipe';
import { hasVault, openVault, readKeptContacts } from './vaultRecord';

export type ArrivingAccount = {
  /** The phrase, or the private key of an account without one. */
  secret: string;
  quorId?: string;
  nickname?: string;
  /** Of the vault that keeps the account from now on. */
  password: string;
  contacts?: readonly CarriedContact[];
};
export type InstalledAccount = { did: Did; sameDid: boolean; restoredContacts: number };

type Deps = {
  accountVault: Pick<AccountVault, 'createAndLockVault' | 'unlockVault' | 'syncCloudVault'>;
  restoreContacts: AccountPort['restoreContacts'];
  /** Whose session runs in this tab. */
  currentDid(): Did | undefined;
  stopSession: StopSession;
  clearAccount: ClearAccount;
  startCrypto?(): Pick<CryptoWorkerClient, 'init' | 'terminate' | 'tabId'>;
};

export function createInstallAccount({
  accountVault,
  restoreContacts,
  currentDid,
  stopSession,
  clearAccount,
  startCrypto = () => new CryptoWorkerClient(),
}: Deps) {
  const isInVault = async (seedHex: string, password: string): Promise<boolean> =>
    openVault(password).then(
      ({ quorSeedHex }) => quorSeedHex === seedHex,
      () => false,
    );

  /**
   * Fails before anything has changed when the secret or the password is no good. A page whose session ran reloads afterwards;
   * the gate just goes on.
   */
  return async (account: ArrivingAccount): Promise<InstalledAccount> => {
    const { secret, password, contacts = [] } = account;
    if (password.trim().length < 6) throw new Error('A secure vault passphrase of at least 6 characters is required');
    const { readSecret } = await import('./readSecret');
    const keys = await readSecret(secret);
    if (!keys) throw new Error('No valid mnemonic or private key found in migration payload');
    const { did, quorSeedHex } = keys;
    const quorId = normalizeQuorId(account.quorId ?? '') || `u_${did.slice(-8)}`;
    const nickname = account.nickname?.trim() || quorId;
    const isSame = sameDid(currentDid(), did);
    // A bare key must not take the place of the phrase that lies there.
    const staysInVault = !keys.mnemonic && hasVault() && (isSame || (await isInVault(quorSeedHex, password)));
    const arriving = [...((await readKeptContacts(quorSeedHex)) ?? []), ...contacts];

    const resume = await stopSession();
    const crypto = startCrypto();
    try {
      await endAccountElsewhere(async () => {
        await crypto.init(resolveHttpBase(), nickname, quorSeedHex);
        crypto.terminate();
        if (!isSame) await clearAccount({ keep: ['halvex-crypto-v2'] });
        if (!staysInVault) await accountVault.createAndLockVault(secret, quorId, nickname, password);
        else if (!isSame) await accountVault.unlockVault(password);
        await restoreContacts(arriving);
      }, crypto);
    } catch (error) {
      crypto.terminate();
      resume();
      throw error;
    }
    void accountVault.syncCloudVault();
    return { did, sameDid: isSame, restoredContacts: contacts.length };
  };
}

export type InstallAccount = ReturnType<typeof createInstallAccount>;
