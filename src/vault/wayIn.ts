/** What becomes of an account that arrives on a device, decided before anything changes there. */

/** What lies on the device. */
export type Found = {
  /** Whose account it is, compared with the one that arrives. */
  whose: 'same' | 'other' | 'nobody';
  /** That account's session runs in this tab. */
  isRunning: boolean;
  /** Null where there is none, also when the browser has lost it. */
  vault: { isSame: boolean; hasWords: boolean } | null;
};

/** `hasWords`: the recovery phrase comes along, or the password has opened the vault in which it lies. */
export type Brought = { hasPassword: boolean; hasWords: boolean };

/**
 * `join`: the account and its vault stay, and what is new is added. `lockAnew`: the account stays, and gets a new vault. `moveIn`:
 * everything on the device gives way to the account that arrives.
 */
export type Way = 'join' | 'lockAnew' | 'moveIn';

/** `mustAsk`: something goes that may lie nowhere else. */
export function wayIn(
  { whose, isRunning, vault }: Found,
  { hasPassword, hasWords }: Brought,
): { way: Way; mustAsk: boolean } {
  // A private key alone would take the place of the recovery phrase.
  const losesWords = hasPassword && !hasWords && vault?.hasWords === true;
  const isReplaced = whose !== 'same' && (vault ? !vault.isSame : whose === 'other');
  const keepsVault = vault !== null && (!hasPassword || (losesWords && isRunning));
  return {
    way: whose !== 'same' ? 'moveIn' : keepsVault ? 'join' : 'lockAnew',
    mustAsk: isReplaced || (losesWords && !isRunning),
  };
}
