/**
 * The account on this device: recovery phrase and identity seed, encrypted under the user's password, and open in memory
 * while the vault is unlocked. Every page load starts locked.
 */

export type VaultData = {
  /** Empty for an account that came in by a bare private key. */
  mnemonic: string;
  quorId: string;
  nickname: string;
  /** Empty with the phrase. */
  evmAddress: string;
  /** "0x" and 64 hex digits; 128 for a key from an older account. */
  quorSeedHex: string;
  createdAt: number;
};

/** What can be read without the password. */
export type VaultHints = { quorId: string; nickname: string; evmAddress: string };

export type AccountVault = {
  /** Whether this device holds an account that can be unlocked. */
  hasVault(): boolean;
  isUnlocked(): boolean;
  getVaultHints(): VaultHints | null;
  /** A copy, or null while locked. Counts as activity. */
  getUnlockedData(): VaultData | null;
  getSessionData(): VaultData | null;

  /**
   * Replaces the stored account and opens it. `secret` is the phrase, or the private key of an account without one.
   * Other ways in than the vault's own use `installAccount`, which also clears what the last account left.
   */
  createAndLockVault(
    secret: string,
    quorId: string,
    nickname: string,
    password: string,
    options?: { skipCloudSync?: boolean },
  ): Promise<VaultData>;
  /** These fail with a message for `errorMessageFor`: "Incorrect password", "No vault found on this device", … */
  unlockVault(password: string): Promise<VaultData>;
  unlockWithPinOrPassword(text: string): Promise<VaultData>;
  unlockWithBiometric(): Promise<VaultData>;
  /** The phrase, or the private key of an account without one. Unlocks the vault. */
  revealMnemonic(password: string): Promise<string>;

  /** Whether the phone keeps the password behind its biometrics. */
  hasBiometricBridge(): boolean;
  saveBiometricBridge(password: string): Promise<boolean>;

  /** Forgets the open account; the chats stay as they are. */
  lock(): void;
  wipeVault(): void;
  /** 0 = never. */
  setAutoLockTimeout(ms: number): void;
  getAutoLockTimeout(): number;
  touchActivity(): void;

  /** Uploads the encrypted copy from which the account comes back with handle and password. False when it was not taken. */
  syncCloudVault(password?: string): Promise<boolean>;
};

declare module '../../foundation/app' {
  interface Services {
    accountVault: AccountVault;
  }
}
