/** What the vault's gate can do: open the account of this device, make a new one, or bring one back. */
import type { VaultData } from './AccountVault';
import type { CarriedContact } from './installAccount';

/** The text is for the user, in their language. */
export type GateResult = { data: VaultData } | { error: string | null; haptic: 'warning' | null };

export type RestoreInput = {
  /** A phrase, a private key or an encrypted pass; empty to restore by handle and password. */
  text: string;
  password: string;
  confirmPassword: string;
  /** The handle that belongs to the phrase or was typed. */
  quorId: string;
  nickname: string;
  /** Those that came with the phrase in a scanned or pasted link. */
  contacts?: readonly CarriedContact[] | null;
};

export type GateActions = {
  unlock(password: string): Promise<GateResult>;
  unlockWithBiometric(): Promise<GateResult>;
  createAccount(input: {
    mnemonic: string;
    quorId: string;
    nickname: string;
    password: string;
    confirmPassword: string;
  }): Promise<GateResult>;
  restore(input: RestoreInput): Promise<GateResult>;
};
