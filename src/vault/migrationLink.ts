/**
 * The account as a link: phrase or private key, handle, nickname and a few contacts under a passphrase. Shown as a QR code to
 * another device, and kept by the gateway as the account's copy. Uses nothing of the page.
 */
import { utf8 } from '../foundation/bytes';
import { normalizeDid, QUOR_DID_PREFIX } from '../foundation/did';
import { normalizeQuorId } from '../foundation/handle';
import { type Fields, parseFields, readDid, readFields, readList, readText, readTrimmed } from '../foundation/readers';
import type { Contact } from '../foundation/records';
import { openWithPassword, readPasswordBox, sealWithPassword } from './passwordBox';
import { isPrivateKey } from './secretText';

/** A contact as it travels. */
export type CarriedContact = Pick<Contact, 'did' | 'name' | 'avatarEmoji' | 'remark'>;

export type ParsedMigration = {
  mnemonic?: string;
  /** The private key of an account without a phrase. */
  legacyKeyHex?: string;
  quorId?: string;
  nickname?: string;
  contacts?: CarriedContact[];
};

const DEFAULT_AVATAR = '🛡️';
const MOST_CONTACTS = 30;
const MOST_LETTERS = 30;
const MOST_READ = 5_000;

/** Groups and channels travel as well; assistants do not, nor does who has only written. */
const mayTravel = ({ did, isAi, unconfirmed }: Contact): boolean =>
  !isAi && !unconfirmed && normalizeDid(did).startsWith(QUOR_DID_PREFIX);

const carryContacts = (contacts: readonly Contact[]): CarriedContact[] =>
  contacts
    .filter(mayTravel)
    .slice(0, MOST_CONTACTS)
    .map(({ did, name, avatarEmoji, remark }) => ({
      did: normalizeDid(did),
      name: readTrimmed(name, MOST_LETTERS) ?? '',
      avatarEmoji: avatarEmoji || DEFAULT_AVATAR,
      remark: readTrimmed(remark, MOST_LETTERS),
    }));

function readContact(value: unknown): CarriedContact | null {
  const fields = readFields(value) ?? {};
  const did = normalizeDid(readDid(fields.did) ?? '');
  if (!did.startsWith(QUOR_DID_PREFIX) || did.length < 16) return null;
  return {
    did,
    name: readTrimmed(fields.name, 50) ?? 'Friend',
    avatarEmoji: readTrimmed(fields.avatarEmoji, 32) ?? DEFAULT_AVATAR,
    remark: readTrimmed(fields.remark, 50),
  };
}
const readContacts = (value: unknown): CarriedContact[] | undefined => readList(value, MOST_READ, readContact);

export const readMigration = (fields: Fields, names: { nickname: string; key: string }): ParsedMigration => ({
  mnemonic: readTrimmed(fields.mnemonic, 400),
  legacyKeyHex: readTrimmed(fields[names.key], 200),
  quorId: normalizeQuorId(readText(fields.quorId, 100) ?? '') || undefined,
  nickname: readTrimmed(fields[names.nickname], 100),
  contacts: readContacts(fields.contacts),
});

/** A link that needs its passphrase. */
export const isEncryptedPayload = (text: string): boolean =>
  ['v=2', 'salt=', 'iv=', 'ct='].every((part) => text.includes(part));

export type LinkedAccount = {
  /** A private key is taken as well. */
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

/** A phone's camera reads no longer link from a screen. */
const MOST_LETTERS_OF_CODE = 1_270;
/** Everything but the sealed text, with its tag, in hex. */
const LETTERS_AROUND = 122;

/** `carried` contacts are in it; for `left` others it has no room. */
export type MigrationCode = { link: string; carried: number; left: number };

/** The same for a QR code: with as many contacts as it has room for, and people before groups. */
export async function buildMigrationCode(account: LinkedAccount): Promise<MigrationCode> {
  const contacts = (account.contacts ?? []).filter(mayTravel);
  const [people, groups] = [contacts.filter((one) => !one.isGroup), contacts.filter((one) => one.isGroup)];
  const carried: CarriedContact[] = [];
  let text = printAccount(account, carried);
  for (const contact of carryContacts([...people, ...groups])) {
    const longer = printAccount(account, [...carried, contact]);
    if (LETTERS_AROUND + 2 * utf8(longer).length > MOST_LETTERS_OF_CODE) continue;
    carried.push(contact);
    text = longer;
  }
  const link = await sealLink(text, account.passphrase);
  return { link, carried: carried.length, left: contacts.length - carried.length };
}

/** Fails for a wrong passphrase and for a damaged link. */
export async function decryptMigrationPayload(link: string, passphrase: string): Promise<ParsedMigration> {
  const { v, salt, iv, ct } = Object.fromEntries(new URL(link.trim()).searchParams);
  const box = readPasswordBox({ saltHex: salt, ivHex: iv, ctHex: ct });
  if (v !== '2' || !salt || !iv || !ct || !box) throw new Error('Unsupported or malformed encrypted migration payload');
  const fields = parseFields((await openWithPassword(box, passphrase)) ?? '');
  if (!fields) throw new Error('Wrong migration passphrase');
  return readMigration(fields, { nickname: 'nick', key: 'legacyKeyHex' });
}
