/** Reads an account from scanned, pasted or typed text, and installs an account that arrives from another device. */
import { resolvePublicOrigin } from '../foundation/origin';
import { parseFields } from '../foundation/readers';
import type { Did } from '../foundation/records';
import type { InstallAccount } from './installAccount';
import {
  buildEncryptedMigrationPayload,
  decryptMigrationPayload,
  isEncryptedPayload,
  type ParsedMigration,
  readMigration,
} from './migrationLink';
import { isPrivateKey, sanitizeMnemonic } from './secretText';

const isPlainLink = (text: string): boolean =>
  ['halvex://migrate', 'halvex://recover', `${resolvePublicOrigin()}/migrate`].some((start) => text.startsWith(start));

/**
 * Reads a recovery phrase, a private key or an unencrypted account link, which this app accepts but never makes. Null for anything else,
 * also for an encrypted link.
 */
export async function parsePayload(text: string): Promise<ParsedMigration | null> {
  const typed = text.trim();
  if (isPlainLink(typed)) {
    const fields = Object.fromEntries(new URLSearchParams(typed.slice(typed.indexOf('?') + 1)));
    const contacts = parseFields(`{"list":${fields.contacts || null}}`)?.list;
    const account = readMigration({ ...fields, contacts }, { nickname: 'nick', key: 'key' });
    if (account.mnemonic || account.legacyKeyHex || account.quorId) return account;
  }
  const { isValidMnemonic } = await import('./seedDerivation');
  const mnemonic = sanitizeMnemonic(typed);
  if (isValidMnemonic(mnemonic)) return { mnemonic };
  return isPrivateKey(typed) ? { legacyKeyHex: typed } : null;
}

export async function isMigrationPayload(text: string): Promise<boolean> {
  const { mnemonic, legacyKeyHex } = (await parsePayload(text)) ?? {};
  return isPlainLink(text.trim()) || Boolean(mnemonic || legacyKeyHex);
}

export function createAccountMigration({ installAccount }: { installAccount: InstallAccount }) {
  return {
    isEncryptedPayload,
    isMigrationPayload,
    parsePayload,
    buildEncryptedMigrationPayload,
    decryptMigrationPayload,

    /**
     * Installs the account with its contacts. The page reloads afterwards. Null if the user decides to keep the account that is already on
     * this device.
     */
    async applyMigration(options: {
      payload: ParsedMigration;
      vaultPassphrase: string;
    }): Promise<{ restoredContacts: number; targetDid: Did; sameDid: boolean } | null> {
      const { mnemonic, legacyKeyHex, ...account } = options.payload;
      const installed = await installAccount({
        ...account,
        secret: mnemonic || legacyKeyHex || '',
        password: options.vaultPassphrase,
      });
      if (!installed) return null;
      const { did, ...result } = installed;
      return { ...result, targetDid: did };
    },
  };
}

export type AccountMigration = ReturnType<typeof createAccountMigration>;
