/**
 * The account as this device keeps it. What stands beside the encrypted part can be read without the password. The record is one
 * write, so whatever has to hold together stands in it.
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
const VERSION = 2;

export type VaultData = {
  /** Empty for an account that came in by a bare private key. */
  mnemonic: string;
  quorId: string;
  nickname: string;
  /** Empty with the phrase. */
  evmAddress: string;
  /** "0x" and 64 or 128 hex digits. */
  quorSeedHex: string;
  createdAt: number;
};
export type VaultHints = {
  quorId: string;
  nickname: string;
  evmAddress: string;
  /** Whose account it is. */
  did?: Did;
};
/** How its user comes back to an account that has left this device. "secret": nobody here knows whether it has words or a key. */
export type WayBack = 'handle' | 'words' | 'key' | 'secret';
/** Without a handle where nobody knows it. */
export type AccountHere = { quorId: string | null; wayBack: WayBack };

export type VaultExtras = {
  did?: Did;
  /**
   * The password is the account's own, which opens it on all devices: the gateway's copy opened with it, or the user has set it for all of
   * them. Without this mark no copy of the phrase is made with it.
   */
  isOwnPassword?: true;
  /** When the password was set, here or elsewhere. */
  passwordSetAt?: number;
  /** What this device added to its clock then, where the gateway had yet to say the time. See `settleDates`. */
  datedBy?: number;
  /** When the user chose the handle, here or elsewhere. */
  quorIdSetAt?: number;
  /**
   * The account has left this device, or has just arrived: this comes back with the next sign-in, under the account's own key.
   * While it is there, everything else of an account on this device is a remnant.
   */
  sealed?: string;
  /** The phrase's copy for the gateway. It stays here, so that a gateway that has none gets it without the password. */
  copy?: PhraseCopy;
  /** Where the gateway has one, see `placeOfCopy`. */
  copiedTo?: string;
  /** The account was to bring its chats along. Once they are stored, or the user knows that they are not, it goes. */
  lacksHistory?: true;
  /** The account came back to this device at that time, without the chats from before. */
  chatsSince?: number;
};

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
  const did = readDid(record.did);
  return {
    quorId,
    nickname: nickname || quorId,
    evmAddress: readText(record.evmAddressHint) ?? '',
    ...(did && { did }),
  };
}

/** An account by a bare key has no words, and handle and password open nothing where the gateway has no copy. */
export function accountInVault(): AccountHere | null {
  const hints = hasVault() ? getVaultHints() : null;
  return (
    hints && {
      quorId: hints.quorId,
      wayBack: hints.evmAddress ? (isCopied() && isOwnPassword() ? 'handle' : 'words') : 'key',
    }
  );
}

/** Takes the place of the account that was there. */
export async function storeVault(data: VaultData, password: string, extras: VaultExtras = {}): Promise<void> {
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
    ...extras,
  };
  if (!writeLocalJson(VAULT_KEY, record)) throw new ErrorForUser('common.storageFull');
}

/** What stays with the account when its password or its handle changes. */
export function lastingExtras(): VaultExtras {
  const { did, isOwnPassword, sealed, lacksHistory, chatsSince } = load() ?? {};
  return { did, isOwnPassword, sealed, lacksHistory, chatsSince, ...correctedDates() } as VaultExtras;
}

/** Another one whenever the account is sealed anew, as under another password. */
export const sealOfVault = (): string | undefined => readText(load()?.saltHex);

/** False when there is no vault, or no room for what is new in it. */
export function changeVault(changes: VaultExtras & { nicknameHint?: string; quorIdHint?: string }): boolean {
  const record = load();
  // No gateway has a new copy yet.
  const isNewCopy = 'copy' in changes && { copiedTo: undefined };
  return isWhole(record) && writeLocalJson(VAULT_KEY, { ...record, ...isNewCopy, ...changes });
}

/** Why the vault stays shut. */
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
  if (record.version !== VERSION) throw new VaultError('Unsupported vault version');
  const box = readPasswordBox({ ...record, ctHex: record.ciphertextHex });
  const fields = parseFields((box && (await openWithPassword(box, password))) ?? '');
  const quorSeedHex = readText(fields?.quorSeedHex);
  if (!fields || !quorSeedHex) throw new VaultError('Incorrect password');
  const hints = getVaultHints();
  // Handle and name change while the vault is locked, so those beside the encrypted part are the newest.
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

/** The gateway by its public origin: where several serve the same people, they keep the same copies. */
export const placeOfCopy = (quorId: string, origin = resolvePublicOrigin()): string => `${origin} ${quorId}`;
const isCopiedTo = (quorId: string) => readText(load()?.copiedTo) === placeOfCopy(quorId);
/** Whether handle and password open a copy at the gateway in force, as far as that has said. */
export const isCopied = (): boolean => isCopiedTo(getVaultHints()?.quorId ?? '');
/** What the gateway does not have yet. It may lie under a former handle, and end a former password all the same. */
export function waitingCopy(): PhraseCopy | null {
  const copy = readFields(load()?.copy) as PhraseCopy | null;
  return copy && !isCopiedTo(copy.quor_id) ? copy : null;
}

/** Whether the password here is known to open the account on all devices. */
export const isOwnPassword = (): boolean => load()?.isOwnPassword === true;

/** When the account's password was set, 0 when this device does not know. */
export const passwordSetAt = (): number => readTime(load()?.passwordSetAt) ?? 0;

const addedToClock = () => sharedNow() - Date.now();
/** For a password that is set now, and a handle that is chosen with it. */
export const datedByNow = (): number | undefined => (sharedClock.isKnown() ? undefined : addedToClock());

/**
 * When password and handle were chosen. Once the gateway has said the time, these dates are corrected by it: the clock here may have been
 * wrong, and all devices compare them.
 */
function correctedDates() {
  const { quorIdSetAt, datedBy } = load() ?? {};
  const [handleSetAt, added] = [readTime(quorIdSetAt), readWhole(datedBy)];
  if (!sharedClock.isKnown()) return { passwordSetAt: passwordSetAt(), quorIdSetAt: handleSetAt, datedBy: added };
  const correction = added === undefined ? 0 : addedToClock() - added;
  return {
    passwordSetAt: Math.min(passwordSetAt() + correction, sharedNow()),
    quorIdSetAt: handleSetAt && handleSetAt + correction,
    datedBy: undefined,
  };
}

/** Answers when the password was set. */
export function settleDates(): number {
  const dates = correctedDates();
  if (dates.passwordSetAt !== passwordSetAt() || dates.datedBy !== readWhole(load()?.datedBy)) changeVault(dates);
  return dates.passwordSetAt;
}

export type ChosenHandle = { quorId: string; setAt: number };
/** Takes any value. */
export function readChosenHandle(value: unknown): ChosenHandle | null {
  const fields = readFields(value);
  const [quorId, setAt] = [readHandle(fields?.quorId), readTime(fields?.setAt)];
  return quorId && setAt ? { quorId, setAt } : null;
}
/** Null when nobody knows when it was chosen. */
export const chosenHandle = (): ChosenHandle | null =>
  readChosenHandle({ quorId: load()?.quorIdHint, setAt: load()?.quorIdSetAt });

/** What a sign-out or an arrival left for the next sign-in. */
export type Sealed = {
  people: unknown;
  /** The gateway may know more of them. */
  isDue: boolean;
};
export const sealForSignIn = (sealed: Sealed, seedHex: string): Promise<string> =>
  sealLongText(JSON.stringify(sealed), seedHex);

export const lacksHistory = (): boolean => load()?.lacksHistory === true;

/** Since when this device has the account's chats: 0 unless those from before are missing. */
export const chatsSince = (): number => readTime(load()?.chatsSince) ?? 0;

export const isSealed = (): boolean => Boolean(load()?.sealed);
/** Takes the place of the account, which nothing brings back from here on. */
export const storeErased = (): boolean => writeLocalJson(VAULT_KEY, { erased: true });
export const isErased = (): boolean => load()?.erased === true;
/** Null when it is another account's, or damaged. */
export async function readSealed(seedHex: string): Promise<Sealed | null> {
  const sealed = readText(load()?.sealed);
  const fields = parseFields((sealed && (await openLongText(sealed, seedHex))) ?? '');
  return fields && { people: fields.people, isDue: fields.isDue === true };
}
