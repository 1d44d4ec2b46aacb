/** Decides what happens to the account on this device when another one is installed, before anything is changed. */

/** What was found on the device before the new account is installed. */
export type DeviceState = {
  /** Whether the chats on the device belong to the account that is being installed, to another one, or to nobody. */
  whose: 'same' | 'other' | 'nobody';
  /** Whether the account on the device is signed in in this tab. */
  isRunning: boolean;
  /** The vault on the device. Null if there is none, or if the browser has lost it. */
  vault: { isSame: boolean; hasWords: boolean } | null;
};

/**
 * What the user enters for the new account. `hasWords`: its recovery phrase is known, because the user entered it or because the password
 * has opened a vault that contains it.
 */
export type ArrivingSecrets = { hasPassword: boolean; hasWords: boolean };

/**
 * How an account is installed. `join`: adds new data to the account that is already on the device, and keeps its vault. `lockAnew`: keeps
 * that account, but replaces its vault. `moveIn`: deletes everything on the device first.
 */
export type InstallMode = 'join' | 'lockAnew' | 'moveIn';

/** Decides how to install the new account. `mustAsk`: ask the user first, because data would be lost that may exist nowhere else. */
export function planInstall(
  { whose, isRunning, vault }: DeviceState,
  { hasPassword, hasWords }: ArrivingSecrets,
): { way: InstallMode; mustAsk: boolean } {
  // The user enters only the private key, so a new vault would lack the recovery phrase that the old one has.
  const losesWords = hasPassword && !hasWords && vault?.hasWords === true;
  const isReplaced = whose !== 'same' && (vault ? !vault.isSame : whose === 'other');
  const keepsVault = vault !== null && (!hasPassword || (losesWords && isRunning));
  return {
    way: whose !== 'same' ? 'moveIn' : keepsVault ? 'join' : 'lockAnew',
    mustAsk: isReplaced || (losesWords && !isRunning),
  };
}
