/** The account on its way to another device: a link, usually shown as a QR code, under a passphrase of its own. */
import type { Contact, Did } from '../../foundation/records';
import type { CarriedContact } from './installAccount';

export type ParsedMigration = {
  mnemonic?: string;
  /** A private key, for accounts without a phrase. */
  legacyKeyHex?: string;
  quorId?: string;
  nickname?: string;
  contacts?: CarriedContact[];
};

export type AccountMigration = {
  /** A link that needs its passphrase: ask for it, then `decryptMigrationPayload`. */
  isEncryptedPayload(text: string): boolean;
  isMigrationPayload(text: string): boolean;
  /** Reads a plain link, a phrase or a private key. Null for anything else, an encrypted link included. */
  parsePayload(text: string): ParsedMigration | null;
  buildEncryptedMigrationPayload(account: {
    mnemonic?: string;
    legacyKeyHex?: string;
    quorId?: string;
    nickname?: string;
    contacts?: readonly Contact[];
    passphrase: string;
  }): Promise<string>;
  /** Fails for a wrong passphrase and for a damaged link. */
  decryptMigrationPayload(link: string, passphrase: string): Promise<ParsedMigration>;
  /** Adds them to the stored contacts. Never fails; answers how many were usable. */
  restoreContacts(contacts: readonly CarriedContact[] | undefined): Promise<number>;
  /** The page reloads afterwards. */
  applyMigration(options: {
    payload: ParsedMigration;
    vaultPassphrase: string;
  }): Promise<{ restoredContacts: number; targetDid: Did; sameDid: boolean }>;
};
