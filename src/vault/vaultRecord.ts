/**
 * The stored record of the account on this device. Only its encrypted part needs the password. The record is always written as a whole, so
 * data that must stay consistent belongs into it.
 */
import { readLocalJson, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { sharedClock, sharedNow } from '../foundation/clock';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { readHandle } from '../foundation/handle';
import { resolvePublicOrigin } from '../foundation/origin';
import { type Fields, parseFields, readDid, readFields, readText, readTime, readWhole } from '../foundation/readers';
import type { Did } from '../foundation/records';
import type { PhraseCopy } from './accountRequests';
import { openLongText, openWithPassword, readPasswordBox, sealLongText, sealWithPassword } from './passwordBox';

export const VAULT_KEY: LocalKey = 'halvex_vault_v2';
const STORED_ACCOUNT_FORMAT_VERSION = 2;

export type VaultData = {
  /** The recovery phrase. Empty for an account that was made from a private key. */
  mnemonic: string;
  quorId: string;
  nickname: string;
  /** The account's wallet address. Empty if there is no recovery phrase. */
  evmAddress: string;
  /** The account's private key: "0x" and 64 or 128 hex digits. */
  quorSeedHex: string;
  createdAt: number;
};
export type VaultHints = {
  quorId: string;
  nickname: string;
  evmAddress: string;
  /** The DID of the account in this vault. */
  did?: Did;
};
/**
 * How the user can sign in again after the account was removed from this device: by handle and password, recovery phrase or private key.
 * "secret" means a phrase or key, but this device does not know which.
 */
export type WayBack = 'handle' | 'words' | 'key' | 'secret';
/** An account that is or was on this device. `quorId`, its handle, is null if it is unknown. */
export type AccountHere = { quorId: string | null; wayBack: WayBack };

export type VaultExtras = {
  did?: Did;
  /**
   * True if this password opens the account on all devices, because it has opened the copy at the gateway or because the user set it for
   * all devices. Other passwords are never used to encrypt the recovery phrase for the gateway.
   */
  isOwnPassword?: true;
  /** When the password was set, on this or another device. */
  passwordSetAt?: number;
  /**
   * By how much the app corrected this device's clock when the password was set. Only stored if the gateway had not confirmed the time yet,
   * so that the correction may have been wrong. `settleDates` then corrects the dates later.
   */
  datedBy?: number;
  /** When the user chose the handle, on this or another device. */
  quorIdSetAt?: number;
  /**
   * The contact list, encrypted with the account's key until the next sign-in. While this field is set, the account is signed out or not
   * completely signed in, and all its other data on this device is garbage.
   */
  sealed?: string;
  /** The encrypted copy of the recovery phrase for the gateway. It is kept here, so that it can be uploaded again without the password. */
  copy?: PhraseCopy;
  /** The gateway and handle for which the encrypted recovery phrase was uploaded, as written by `placeOfCopy`. */
  copiedTo?: string;
  /**
   * True if chats were to be installed together with the account, but are missing. Removed once the chats are stored, or once the user
   * knows that they are missing.
   */
  lacksHistory?: true;
  /** When the user signed in on this device without the account's older chats. */
  chatsSince?: number;
};

const load = (): Fields | null => readFields(readLocalJson(VAULT_KEY));
const isWhole = (record: Fields | null): record is Fields =>
  record?.version === STORED_ACCOUNT_FORMAT_VERSION && Boolean(readText(record.ciphertextHex));

/** Whether this device has a vault. False also if the stored record is damaged. */
export const hasVault = (): boolean => isWhole(load());

export function getVaultHints(): VaultHints | null {
  const record = load();
  if (!record) return null;
  const nickname = readText(record.nicknameHint);
  const quorId = readText(record.quorIdHint) || nickname || 'QuorUser';
  const did = readDid(record.did);
  return {
    quorId,
    nickname: nickname || quorId,
    evmAddress: readText(record.evmAddressHint) ?? '',
    ...(did && { did }),
  };
}

/**
 * The account on this device, and how the user can sign in to it again. Handle and password only work if the gateway has the encrypted
 * recovery phrase. Accounts that were made from a private key have no phrase.
 */
export function accountInVault(): AccountHere | null {
  const hints = hasVault() ? getVaultHints() : null;
  return (
    hints && {
      quorId: hints.quorId,
      wayBack: hints.evmAddress ? (isCopied() && isOwnPassword() ? 'handle' : 'words') : 'key',
    }
  );
}

/** Encrypts the account's data with the password, and stores it in place of the former vault. */
export async function storeVault(data: VaultData, password: string, extras: VaultExtras = {}): Promise<void> {
  const { saltHex, ivHex, ctHex } = await sealWithPassword(JSON.stringify(data), password);
  const record = {
    version: STORED_ACCOUNT_FORMAT_VERSION,
    saltHex,
    ivHex,
    ciphertextHex: ctHex,
    evmAddressHint: data.evmAddress,
    quorIdHint: data.quorId,
    nicknameHint: data.nickname,
    createdAt: data.createdAt,
    ...extras,
  };
  if (!writeLocalJson(VAULT_KEY, record)) throw new ErrorForUser('common.storageFull');
}

/** The fields of the vault that stay the same when the user changes the password or the handle. */
export function extrasToKeep(): VaultExtras {
  const { did, isOwnPassword, sealed, lacksHistory, chatsSince } = load() ?? {};
  return { did, isOwnPassword, sealed, lacksHistory, chatsSince, ...correctedDates() } as VaultExtras;
}

/** Identifies this version of the vault: the value changes each time the vault is encrypted again, for example with a new password. */
export const vaultRevision = (): string | undefined => readText(load()?.saltHex);

/** Changes some fields of the vault. False if there is no vault, or if the storage is full. */
export function changeVault(changes: VaultExtras & { nicknameHint?: string; quorIdHint?: string }): boolean {
  const record = load();
  // The recovery phrase was encrypted again and has not been uploaded yet. So delete the note that says where the former one was uploaded.
  const isNewCopy = 'copy' in changes && { copiedTo: undefined };
  return isWhole(record) && writeLocalJson(VAULT_KEY, { ...record, ...isNewCopy, ...changes });
}

/** Why the vault cannot be opened. */
export type VaultFailure = 'Incorrect password' | 'No vault found on this device' | 'Unsupported vault version';
export class VaultError extends Error {
  declare readonly message: VaultFailure;
  constructor(why: VaultFailure) {
    super(why);
  }
}

export async function openVault(password: string): Promise<VaultData> {
  const record = load();
  if (!record) throw new VaultError('No vault found on this device');
  if (record.version !== STORED_ACCOUNT_FORMAT_VERSION) throw new VaultError('Unsupported vault version');
  const box = readPasswordBox({ ...record, ctHex: record.ciphertextHex });
  const fields = parseFields((box && (await openWithPassword(box, password))) ?? '');
  const quorSeedHex = readText(fields?.quorSeedHex);
  if (!fields || !quorSeedHex) throw new VaultError('Incorrect password');
  const hints = getVaultHints();
  // Handle and name can change while the vault is locked, and are then stored only in its unencrypted part. So they are read from there
  // first.
  const quorId = readText(record.quorIdHint) || readText(fields.quorId) || readText(fields.nickname) || 'QuorUser';
  return {
    mnemonic: readText(fields.mnemonic) ?? '',
    quorId,
    nickname: readText(record.nicknameHint) || readText(fields.nickname) || quorId,
    evmAddress: readText(fields.evmAddress) || hints?.evmAddress || '',
    quorSeedHex,
    createdAt: readTime(fields.createdAt) ?? Date.now(),
  };
}

/**
 * Identifies an encrypted copy of the recovery phrase by gateway and handle. Gateways that serve the same people have the same public
 * address and share their copies.
 */
export const placeOfCopy = (quorId: string, origin = resolvePublicOrigin()): string => `${origin} ${quorId}`;
const isCopiedTo = (quorId: string) => readText(load()?.copiedTo) === placeOfCopy(quorId);
/** Whether the current gateway has confirmed that it stores the encrypted recovery phrase under the current handle. */
export const isCopied = (): boolean => isCopiedTo(getVaultHints()?.quorId ?? '');
/**
 * The encrypted recovery phrase that still has to be uploaded, or null. It is uploaded even if it belongs to a former handle, because it
 * replaces the one with the former password.
 */
export function waitingCopy(): PhraseCopy | null {
  const copy = readFields(load()?.copy) as PhraseCopy | null;
  return copy && !isCopiedTo(copy.quor_id) ? copy : null;
}

/** Whether this device's password is known to be the account's password on all devices. */
export const isOwnPassword = (): boolean => load()?.isOwnPassword === true;

/** When the account's password was set. 0 if this device does not know. */
export const passwordSetAt = (): number => readTime(load()?.passwordSetAt) ?? 0;

const clockCorrection = () => sharedNow() - Date.now();
/**
 * By how much the app corrects this device's clock now. Undefined if the gateway has confirmed the time: then new dates are right, and
 * `settleDates` need not correct them later.
 */
export const currentClockCorrection = (): number | undefined => (sharedClock.isKnown() ? undefined : clockCorrection());

/**
 * When the password and the handle were chosen. Devices compare these dates, and a device's clock may be wrong. So they are corrected as
 * soon as the gateway's time is known.
 */
function correctedDates() {
  const { quorIdSetAt, datedBy } = load() ?? {};
  const [handleSetAt, added] = [readTime(quorIdSetAt), readWhole(datedBy)];
  if (!sharedClock.isKnown()) return { passwordSetAt: passwordSetAt(), quorIdSetAt: handleSetAt, datedBy: added };
  const correction = added === undefined ? 0 : clockCorrection() - added;
  return {
    passwordSetAt: Math.min(passwordSetAt() + correction, sharedNow()),
    quorIdSetAt: handleSetAt && handleSetAt + correction,
    datedBy: undefined,
  };
}

/**
 * Corrects the dates on which the password and the handle were chosen, as soon as the gateway's time is known. Returns the date of the
 * password.
 */
export function settleDates(): number {
  const dates = correctedDates();
  if (dates.passwordSetAt !== passwordSetAt() || dates.datedBy !== readWhole(load()?.datedBy)) changeVault(dates);
  return dates.passwordSetAt;
}

export type ChosenHandle = { quorId: string; setAt: number };
/** Reads a handle and the date on which the user chose it. Null if one of them is missing or invalid. */
export function readChosenHandle(value: unknown): ChosenHandle | null {
  const fields = readFields(value);
  const [quorId, setAt] = [readHandle(fields?.quorId), readTime(fields?.setAt)];
  return quorId && setAt ? { quorId, setAt } : null;
}
/** The account's handle and the date on which the user chose it. Null if the date is unknown. */
export const chosenHandle = (): ChosenHandle | null =>
  readChosenHandle({ quorId: load()?.quorIdHint, setAt: load()?.quorIdSetAt });

/** What signing out stores in the vault for the next sign-in, encrypted. */
export type SignInData = {
  people: unknown;
  /** True if the gateway may know more contacts than `people` contains. */
  isDue: boolean;
};
export const sealForSignIn = (sealed: SignInData, seedHex: string): Promise<string> =>
  sealLongText(JSON.stringify(sealed), seedHex);

export const lacksHistory = (): boolean => load()?.lacksHistory === true;

/** When the user signed in on this device without the account's older chats. 0 if no chats are missing. */
export const chatsSince = (): number => readTime(load()?.chatsSince) ?? 0;

export const isSealed = (): boolean => Boolean(load()?.sealed);
/** Replaces the vault with a mark that everything must be deleted. The account cannot be restored from this device afterwards. */
export const storeErased = (): boolean => writeLocalJson(VAULT_KEY, { erased: true });
export const isErased = (): boolean => load()?.erased === true;
/** Decrypts what signing out stored for the next sign-in. Null if it is damaged or belongs to another account. */
export async function readSealed(seedHex: string): Promise<SignInData | null> {
  const sealed = readText(load()?.sealed);
  const fields = parseFields((sealed && (await openLongText(sealed, seedHex))) ?? '');
  return fields && { people: fields.people, isDue: fields.isDue === true };
}
