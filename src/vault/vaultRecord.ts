/** The account as this device keeps it. What stands beside the encrypted part can be read without the password. */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { type Fields, parseFields, readFields, readNumber, readText } from '../foundation/readers';
import { type CarriedContact, readContacts } from './migrationLink';
import { openWithPassword, readPasswordBox, sealWithPassword } from './passwordBox';

export const VAULT_KEY: LocalKey = 'halvex_vault_v2';
const VERSION = 2;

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
export type VaultHints = { quorId: string; nickname: string; evmAddress: string };

const load = (): Fields | null => readFields(readLocalJson(VAULT_KEY));
const isWhole = (record: Fields | null): record is Fields =>
  record?.version === VERSION && Boolean(readText(record.ciphertextHex));

/** A damaged record counts as none. */
export const hasVault = (): boolean => isWhole(load());

export function getVaultHints(): VaultHints | null {
  const record = load();
  if (!record) return null;
  const nickname = readText(record.nicknameHint);
  const quorId = readText(record.quorIdHint) || nickname || 'QuorUser';
  return { quorId, nickname: nickname || quorId, evmAddress: readText(record.evmAddressHint) ?? '' };
}

/** Takes the place of the account that was there. */
export async function storeVault(data: VaultData, password: string): Promise<void> {
  const { saltHex, ivHex, ctHex } = await sealWithPassword(JSON.stringify(data), password);
  const record = {
    version: VERSION,
    saltHex,
    ivHex,
    ciphertextHex: ctHex,
    evmAddressHint: data.evmAddress,
    quorIdHint: data.quorId,
    nicknameHint: data.nickname,
    createdAt: data.createdAt,
  };
  if (!writeLocalJson(VAULT_KEY, record)) throw new Error('The vault could not be stored on this device');
}

/** People rename themselves while the vault is locked, so the name beside the encrypted part is the newest. */
export function renameVault(nickname: string): void {
  const record = load();
  if (isWhole(record)) writeLocalJson(VAULT_KEY, { ...record, nicknameHint: nickname });
}

export async function openVault(password: string): Promise<VaultData> {
  const record = load();
  if (!record) throw new Error('No vault found on this device');
  if (record.version !== VERSION) throw new Error('Unsupported vault version');
  const box = readPasswordBox({ ...record, ctHex: record.ciphertextHex });
  const fields = parseFields((box && (await openWithPassword(box, password))) ?? '');
  const quorSeedHex = readText(fields?.quorSeedHex);
  if (!fields || !quorSeedHex) throw new Error('Incorrect password');
  const hints = getVaultHints();
  const quorId = readText(fields.quorId) || readText(fields.nickname) || hints?.quorId || 'QuorUser';
  return {
    mnemonic: readText(fields.mnemonic) ?? '',
    quorId,
    nickname: readText(record.nicknameHint) || readText(fields.nickname) || quorId,
    evmAddress: readText(fields.evmAddress) || hints?.evmAddress || '',
    quorSeedHex,
    createdAt: readNumber(fields.createdAt) ?? Date.now(),
  };
}

/** Contacts that wait for the next unlock. The account's own key seals them, which lies in the vault. */
export async function keepContacts(contacts: readonly CarriedContact[], seedHex: string): Promise<void> {
  const keptContacts = await sealWithPassword(JSON.stringify({ contacts }), seedHex);
  const record = load();
  if (isWhole(record)) writeLocalJson(VAULT_KEY, { ...record, keptContacts });
}

/** They wait from one sign-out to the next unlock. */
export const isSignedOut = (): boolean => Boolean(load()?.keptContacts);

/** Null when there are none of this account. */
export async function readKeptContacts(seedHex: string): Promise<CarriedContact[] | null> {
  const box = readPasswordBox(load()?.keptContacts);
  const text = box && (await openWithPassword(box, seedHex));
  return readContacts(parseFields(text ?? '')?.contacts) ?? null;
}

export function forgetKeptContacts(): void {
  const { keptContacts, ...record } = load() ?? {};
  if (keptContacts) writeLocalJson(VAULT_KEY, record);
}
