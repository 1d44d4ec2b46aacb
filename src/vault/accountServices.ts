/** Creates all services of the account: vault, copies at the gateway, installing, signing in and out. */
import { StorageQuota } from '../device/storageQuota';
import { type AccountMigration, createAccountMigration } from './AccountMigration';
import { type AccountVault, type AccountVaultDeps, createAccountVault } from './AccountVault';
import { type AccountCopy, type AccountCopyDeps, createAccountCopy } from './accountCopy';
import type { AccountPort } from './accountPort';
import { type ClearAccountDeps, createClearAccount } from './clearAccount';
import { createGateActions, type GateActions, type GateActionsDeps } from './gateActions';
import { createInstallAccount, type InstallAccount, type InstallAccountDeps } from './installAccount';
import { createSignOutWipe, type SignOutWipe } from './signOutWipe';

export type AccountHost = {
  port: AccountPort;
  running: AccountCopyDeps['running'];
} & Pick<AccountCopyDeps, 'mayGiveUpPeople' | 'tellOldPeople' | 'tellTooManyPeople' | 'isInUse'> &
  Pick<ClearAccountDeps, 'resetStores' | 'onHeldOpen'> &
  Pick<GateActionsDeps, 'checkAvailability'> &
  Pick<InstallAccountDeps, 'stopSession' | 'mayReplace' | 'restoreHistory' | 'findHandle' | 'findKeys'> &
  Pick<AccountVaultDeps, 'fetch' | 'startCrypto'>;

export type AccountServices = SignOutWipe & {
  accountVault: AccountVault;
  accountCopy: AccountCopy;
  installAccount: InstallAccount;
  accountMigration: AccountMigration;
  gateActions: GateActions;
};

export function createAccountServices(host: AccountHost): AccountServices {
  const accountVault = createAccountVault(host);
  const parts = {
    async hasRoomFor(bytes: number) {
      const freed = await StorageQuota.clearableBytes();
      return bytes <= freed || StorageQuota.hasRoomFor(bytes - freed);
    },
    ...host,
    accountVault,
    clearAccount: createClearAccount(host),
  };
  const installAccount = createInstallAccount(parts);
  return {
    accountVault,
    accountCopy: createAccountCopy({
      ...host,
      takeHandle: accountVault.takeHandle,
      makePhraseCopy: accountVault.makePhraseCopy,
    }),
    installAccount,
    accountMigration: createAccountMigration({ installAccount }),
    gateActions: createGateActions({ ...parts, installAccount }),
    ...createSignOutWipe(parts),
  };
}

declare module '../foundation/app' {
  interface Services extends AccountServices {}
}
