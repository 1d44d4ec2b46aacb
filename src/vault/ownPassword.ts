/**
 * An account has one password on all its user's devices: the one that decrypts the copy of the recovery phrase at the gateway. A user who
 * restores the account on a device may type another password there. That one opens only this device, until the user decides which of the
 * two to keep.
 */
import { resolveHttpBase } from '../foundation/origin';
import type { AccountVault, Arrival } from './AccountVault';
import type { AccountPort } from './accountPort';
import type { Gateway } from './accountRequests';
import type { NoCloudCopy } from './cloudCopy';
import type { AccountKeys } from './readSecret';

export type ArrivingPassword = {
  /**
   * The password that the user typed for this account. It encrypts the vault on this device. It can only be missing if the account is
   * already signed in here; then the vault does not change.
   */
  password?: string;
  /** True if the account was created just now, so that no other device has it. */
  isNew?: boolean;
  /** True if the user knows that this password will replace the former one on all their devices. */
  isNewPassword?: boolean;
  /** True if this password has decrypted the copy of the recovery phrase at the gateway. */
  isKnownPassword?: boolean;
  /** When the password was set, as far as the gateway knows. */
  passwordSetAt?: number;
};

type Deps = { port: Pick<AccountPort, 'findHandle'>; fetch?: Gateway['fetch'] };

/**
 * Finds out whether the typed password is the account's own, by trying to decrypt the copy of the recovery phrase at
 * the gateway with it.
 */
export async function checkTypedPassword(
  { port, fetch }: Deps,
  arriving: ArrivingPassword,
  { did, mnemonic }: AccountKeys,
  handle: string,
): Promise<Pick<Arrival, 'isNewPassword' | 'isKnownPassword' | 'passwordSetAt'>> {
  const { isNew, isNewPassword, isKnownPassword, passwordSetAt, password } = arriving;
  if (isNew || isNewPassword) return { isNewPassword: true };
  // The gateway can only check the password of an account that has a recovery phrase. If the user has typed no password, there is nothing
  // to check.
  if (isKnownPassword || !mnemonic || !password) return { isKnownPassword, passwordSetAt };
  const { fetchOwnCopy } = await import('./cloudCopy');
  // The gateway stores the encrypted recovery phrase under the handle that the directory has. The user may have typed a new handle.
  const quorId = (await port.findHandle(did).catch(() => null)) ?? handle;
  const copy = await fetchOwnCopy({ httpBase: resolveHttpBase(), fetch }, { did, quorId }, password);
  return typeof copy === 'string' ? {} : { isKnownPassword: true, passwordSetAt: copy.passwordSetAt };
}

/**
 * Handles the user's answer when the app asks for the account's password. If it is the password of the other devices, this device takes it
 * over. If it is this device's password, `mayReplace` asks whether it may replace the one on the other devices. The user is asked even if
 * the gateway has no copy, because the gateway may lie, or may not know a device that was never online. Returns null when done, or the
 * reason why not.
 */
export async function answerPasswordQuestion(
  accountVault: Pick<AccountVault, 'takeOverPassword' | 'opensWith' | 'setPasswordEverywhere'>,
  typed: string,
  mayReplace: () => Promise<boolean>,
): Promise<NoCloudCopy | 'kept' | null> {
  const refusal = await accountVault.takeOverPassword(typed);
  if (!refusal || refusal === 'unreachable' || refusal === 'too many tries') return refusal;
  if (!(await accountVault.opensWith(typed))) return 'wrong password';
  if (!(await mayReplace())) return 'kept';
  await accountVault.setPasswordEverywhere(typed);
  return null;
}
