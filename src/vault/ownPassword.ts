/**
 * An account has one password on all devices of its user. Only the gateway's copy, which one of them made, tells which one that is. So
 * a password that was typed while an account arrived may turn out to be another one: it stays on that device until its user was asked.
 */
import { resolveHttpBase } from '../foundation/origin';
import type { AccountVault, Arrival } from './AccountVault';
import type { AccountPort } from './accountPort';
import type { Gateway } from './accountRequests';
import type { NoCloudCopy } from './cloudCopy';
import type { AccountKeys } from './readSecret';

export type ArrivingPassword = {
  /**
   * What the user typed as the account's own password. It opens the vault that keeps the account here. Only the account that runs here
   * already may come without one: its vault stays as it is then.
   */
  password?: string;
  /** The account was made here and now: nobody else knows more of it. */
  isNew?: boolean;
  /** The user has been told that the password holds on all their devices from now on. */
  isNewPassword?: boolean;
  /** The gateway's copy opened with this very password. */
  isKnownPassword?: boolean;
  /** When that was set, as far as the gateway knows. */
  passwordSetAt?: number;
};

type Deps = { port: Pick<AccountPort, 'findHandle'>; fetch?: Gateway['fetch'] };

/** What is known of the password with which an account arrives. */
export async function judgePassword(
  { port, fetch }: Deps,
  arriving: ArrivingPassword,
  { did, mnemonic }: AccountKeys,
  handle: string,
): Promise<Pick<Arrival, 'isNewPassword' | 'isKnownPassword' | 'passwordSetAt'>> {
  const { isNew, isNewPassword, isKnownPassword, passwordSetAt, password } = arriving;
  if (isNew || isNewPassword) return { isNewPassword: true };
  // Without a phrase there is no copy, and without a password the vault stays as it is.
  if (isKnownPassword || !mnemonic || !password) return { isKnownPassword, passwordSetAt };
  const { fetchOwnCopy } = await import('./cloudCopy');
  // The user may just be taking another handle.
  const quorId = (await port.findHandle(did).catch(() => null)) ?? handle;
  const copy = await fetchOwnCopy({ httpBase: resolveHttpBase(), fetch }, { did, quorId }, password);
  return typeof copy === 'string' ? {} : { isKnownPassword: true, passwordSetAt: copy.passwordSetAt };
}

/**
 * The user's answer to the question for their own password: that of their other devices, which this one takes over, or the one that
 * opens this device, which then holds on all of them. `mayReplace` asks whether the others may lose theirs, also where the gateway has no
 * copy: it may be dishonest, or know nothing of a device that was never online. Answers why not.
 */
export async function settlePassword(
  accountVault: Pick<AccountVault, 'takeOverPassword' | 'opensWith' | 'spreadPassword'>,
  typed: string,
  mayReplace: () => Promise<boolean>,
): Promise<NoCloudCopy | 'kept' | null> {
  const refusal = await accountVault.takeOverPassword(typed);
  if (!refusal || refusal === 'unreachable' || refusal === 'too many tries') return refusal;
  if (!(await accountVault.opensWith(typed))) return 'wrong password';
  if (!(await mayReplace())) return 'kept';
  await accountVault.spreadPassword(typed);
  return null;
}
