/** The services of this folder, put together: the page says once what it lends them. */
import type { Did } from '../foundation/records';
import { type AccountMigration, createAccountMigration } from './AccountMigration';
import { type AccountPort, type AccountVault, createAccountVault } from './AccountVault';
import { createClearAccount } from './clearAccount';
import { createGateActions, type GateActions } from './gateActions';
import { createInstallAccount, type InstallAccount } from './installAccount';
import { createSignOutWipe, type SignOutWipe, type StopSession } from './signOutWipe';

export type AccountHost = {
  port: AccountPort;
  /** Whose session runs in this tab. */
  currentDid(): Did | undefined;
  stopSession: StopSession;
  /** Empties every store and cache that outlives a session in memory: the gate goes on without a reload. */
  resetStores(): Promise<unknown>;
  /** Asks the directory whether this person may use the handle. */
  checkAvailability(quorId: string, did: Did): Promise<{ available: boolean; reason: string }>;
};

export type AccountServices = {
  accountVault: AccountVault;
  installAccount: InstallAccount;
  accountMigration: AccountMigration;
  signOutWipe: SignOutWipe;
  gateActions: GateActions;
};

export function createAccountServices(host: AccountHost): AccountServices {
  const { port } = host;
  const accountVault = createAccountVault({ port });
  const parts = { ...host, accountVault, clearAccount: createClearAccount(host) };
  const installAccount = createInstallAccount({ ...parts, restoreContacts: port.restoreContacts });
  return {
    accountVault,
    installAccount,
    accountMigration: createAccountMigration({ installAccount }),
    signOutWipe: createSignOutWipe(parts),
    gateActions: createGateActions({ ...parts, installAccount }),
  };
}

declare module '../foundation/app' {
  interface Services extends AccountServices {}
}
