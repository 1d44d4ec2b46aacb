/**
 * An account as an encrypted link: recovery phrase or private key, handle, nickname and some contacts. Another device scans it as a QR
 * code, and the gateway stores it as the account's copy. Does not need a browser page.
 */
import { utf8 } from '../foundation/bytes';
import { normalizeDid, QUOR_DID_PREFIX } from '../foundation/did';
import { normalizeQuorId } from '../foundation/handle';
import { type Fields, parseFields, readDid, readFields, readList, readText, readTrimmed } from '../foundation/readers';
import type { Contact } from '../foundation/records';
import { openWithPassword, readPasswordBox, sealWithPassword } from './passwordBox';
import { isPrivateKey } from './secretText';

/** A contact as it is stored in the account link. */
export type CarriedContact = Pick<Contact, 'did' | 'name' | 'avatarEmoji' | 'remark'>;

export type ParsedMigration = {
  mnemonic?: string;
  /** The private key of an account without a recovery phrase. */
  legacyKeyHex?: string;
  quorId?: string;
  nickname?: string;
  contacts?: CarriedContact[];
};

const DEFAULT_CONTACT_EMOJI_IN_ACCOUNT_TRANSFER_LINK = '🛡️';
const MAX_CONTACTS_IN_ACCOUNT_TRANSFER_LINK = 30;
const MAX_CONTACT_NAME_LENGTH_IN_ACCOUNT_TRANSFER_LINK = 30;
const MAX_CONTACTS_READ_FROM_ACCOUNT_TRANSFER_LINK = 5_000;

/** Friends, groups and channels are included in the account link, but not assistants, nor people who are not friends yet. */
const mayTravel = ({ did, isAi, unconfirmed }: Contact): boolean =>
  !isAi && !unconfirmed && normalizeDid(did).startsWith(QUOR_DID_PREFIX);

const carryContacts = (contacts: readonly Contact[]): CarriedContact[] =>
  contacts
    .filter(mayTravel)
    .slice(0, MAX_CONTACTS_IN_ACCOUNT_TRANSFER_LINK)
    .map(({ did, name, avatarEmoji, remark }) => ({
      did: normalizeDid(did),
      name: readTrimmed(name, MAX_CONTACT_NAME_LENGTH_IN_ACCOUNT_TRANSFER_LINK) ?? '',
      avatarEmoji: avatarEmoji || DEFAULT_CONTACT_EMOJI_IN_ACCOUNT_TRANSFER_LINK,
      remark: readTrimmed(remark, MAX_CONTACT_NAME_LENGTH_IN_ACCOUNT_TRANSFER_LINK),
    }));

function readContact(value: unknown): CarriedContact | null {
  const fields = readFields(value) ?? {};
  const did = normalizeDid(readDid(fields.did) ?? '');
  if (!did.startsWith(QUOR_DID_PREFIX) || did.length < 16) return null;
  return {
    did,
    name: readTrimmed(fields.name, 50) ?? 'Friend',
    avatarEmoji: readTrimmed(fields.avatarEmoji, 32) ?? DEFAULT_CONTACT_EMOJI_IN_ACCOUNT_TRANSFER_LINK,
    remark: readTrimmed(fields.remark, 50),
  };
}
const readContacts = (value: unknown): CarriedContact[] | undefined =>
  readList(value, MAX_CONTACTS_READ_FROM_ACCOUNT_TRANSFER_LINK, readContact);

export const readMigration = (fields: Fields, names: { nickname: string; key: string }): ParsedMigration => ({
  mnemonic: readTrimmed(fields.mnemonic, 400),
  legacyKeyHex: readTrimmed(fields[names.key], 200),
  quorId: normalizeQuorId(readText(fields.quorId, 100) ?? '') || undefined,
  nickname: readTrimmed(fields[names.nickname], 100),
  contacts: readContacts(fields.contacts),
});

/** Whether the text is an account link that is encrypted with a passphrase. */
export const isEncryptedPayload = (text: string): boolean =>
  ['v=2', 'salt=', 'iv=', 'ct='].every((part) => text.includes(part));

export type LinkedAccount = {
  /** The account's recovery phrase. A private key is accepted in its place. */
  mnemonic?: string;
  legacyKeyHex?: string;
  quorId?: string;
  nickname?: string;
  contacts?: readonly Contact[];
  passphrase: string;
};

function printAccount(account: LinkedAccount, contacts: readonly CarriedContact[]): string {
  const secret = account.mnemonic?.trim().toLowerCase() || undefined;
  const isKey = secret !== undefined && isPrivateKey(secret);
  const quorId = normalizeQuorId(account.quorId ?? '') || undefined;
  return JSON.stringify({
    mnemonic: isKey ? undefined : secret,
    legacyKeyHex: isKey ? secret : account.legacyKeyHex,
    quorId,
    nick: (account.nickname || quorId || '').trim(),
    contacts: contacts.length ? contacts : undefined,
    ts: Date.now(),
  });
}

async function sealLink(text: string, passphrase: string): Promise<string> {
  if (passphrase.trim().length < 6) throw new Error('Migration passphrase must be at least 6 characters');
  const { saltHex, ivHex, ctHex } = await sealWithPassword(text, passphrase);
  return `halvex://migrate?v=2&salt=${saltHex}&iv=${ivHex}&ct=${ctHex}`;
}

export const buildEncryptedMigrationPayload = (account: LinkedAccount): Promise<string> =>
  sealLink(printAccount(account, carryContacts(account.contacts ?? [])), account.passphrase);

/** The longest link that a phone's camera can read as a QR code from a screen. */
const ADD_CONTACTS_TO_TRANSFER_LINK_UP_TO_LENGTH = 1_270;
/** How much longer the link is than the encrypted account in it, because of its prefix, salt, nonce and authentication tag. */
const ACCOUNT_TRANSFER_LINK_OVERHEAD_LENGTH = 122;

/** `carried`: how many contacts are in the link. `left`: how many did not fit. */
export type MigrationCode = { link: string; carried: number; left: number };

/** Makes an encrypted account link that is short enough for a QR code. It includes as many contacts as fit, friends before groups. */
export async function buildMigrationCode(account: LinkedAccount): Promise<MigrationCode> {
  const contacts = (account.contacts ?? []).filter(mayTravel);
  const [people, groups] = [contacts.filter((one) => !one.isGroup), contacts.filter((one) => one.isGroup)];
  const carried: CarriedContact[] = [];
  let text = printAccount(account, carried);
  for (const contact of carryContacts([...people, ...groups])) {
    const longer = printAccount(account, [...carried, contact]);
    if (ACCOUNT_TRANSFER_LINK_OVERHEAD_LENGTH + 2 * utf8(longer).length > ADD_CONTACTS_TO_TRANSFER_LINK_UP_TO_LENGTH)
      continue;
    carried.push(contact);
    text = longer;
  }
  const link = await sealLink(text, account.passphrase);
  return { link, carried: carried.length, left: contacts.length - carried.length };
}

/** Decrypts an account link. Throws for a wrong passphrase and for a damaged link. */
export async function decryptMigrationPayload(link: string, passphrase: string): Promise<ParsedMigration> {
  const { v, salt, iv, ct } = Object.fromEntries(new URL(link.trim()).searchParams);
  const box = readPasswordBox({ saltHex: salt, ivHex: iv, ctHex: ct });
  if (v !== '2' || !salt || !iv || !ct || !box) throw new Error('Unsupported or malformed encrypted migration payload');
  const fields = parseFields((await openWithPassword(box, passphrase)) ?? '');
  if (!fields) throw new Error('Wrong migration passphrase');
  return readMigration(fields, { nickname: 'nick', key: 'legacyKeyHex' });
}
