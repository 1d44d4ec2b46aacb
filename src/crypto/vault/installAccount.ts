/**
 * The one way in which an account arrives on this device: made in the gate, restored, or scanned from another phone. What
 * ran stops in every tab, and nothing of another account stays.
 */
import type { Contact, Did } from '../../foundation/records';
import type { VaultData } from './AccountVault';

/** Contacts as they travel: only `did` is certain. */
export type CarriedContact = Pick<Contact, 'did'> & Partial<Pick<Contact, 'name' | 'avatarEmoji' | 'remark'>>;

export type ArrivingAccount = {
  /** The phrase, or the private key of an account without one. */
  secret: string;
  quorId?: string;
  nickname?: string;
  /** Of the vault that keeps the account from now on: at least 6 characters. */
  password: string;
  contacts?: readonly CarriedContact[];
};

export type InstalledAccount = { data: VaultData; did: Did; sameDid: boolean; restoredContacts: number };

/** Fails before anything changes when the secret or the password is no good. A page with a running session reloads afterwards. */
export type InstallAccount = (account: ArrivingAccount) => Promise<InstalledAccount>;
