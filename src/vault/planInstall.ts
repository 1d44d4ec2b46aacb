/** Decides what happens to the account on this device when another one is installed, before anything is changed. */

/** What was found on the device before the installation. */
export type DeviceState = {
  /** Whether the chats on the device belong to the account that is being installed, to another one, or to nobody. */
  whose: 'same' | 'other' | 'nobody';
  /** The account on the device is signed in in this tab. */
  isRunning: boolean;
  /** The vault on the device. Null if there is none, or if the browser has lost it. */
  vault: { isSame: boolean; hasWords: boolean } | null;
};

/** `hasWords`: the new account comes with its recovery phrase, or its password has opened the vault that contains the phrase. */
export type ArrivingSecrets = { hasPassword: boolean; hasWords: boolean };

/**
 * `join`: keep the account and its vault, and add new data. `lockAnew`: keep the account, but replace its vault. `moveIn`: delete
 * everything on the device and install the new account.
 */
export type InstallMode = 'join' | 'lockAnew' | 'moveIn';

/** `mustAsk`: ask the user first, because data would be lost that may exist nowhere else. */
export function planInstall(
  { whose, isRunning, vault }: DeviceState,
  { hasPassword, hasWords }: ArrivingSecrets,
): { way: InstallMode; mustAsk: boolean } {
  // The new vault would contain only the private key, and the recovery phrase would be lost.
  const losesWords = hasPassword && !hasWords && vault?.hasWords === true;
  const isReplaced = whose !== 'same' && (vault ? !vault.isSame : whose === 'other');
  const keepsVault = vault !== null && (!hasPassword || (losesWords && isRunning));
  return {
    way: whose !== 'same' ? 'moveIn' : keepsVault ? 'join' : 'lockAnew',
    mustAsk: isReplaced || (losesWords && !isRunning),
  };
}
