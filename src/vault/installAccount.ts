/**
 * Every account comes onto this device through `installAccount`: a new one, a restored one, or one moved from another device. `planInstall`
 * decides what happens to the account that is already here, and there is one function for each case.
 */
import { endAccountElsewhere } from '../crypto/endAccountElsewhere';
import { deviceSettings } from '../device/deviceSettings';
import { writeLocal } from '../device/localStore';
import { departure } from '../foundation/departure';
import { sameDid } from '../foundation/did';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { normalizeQuorId } from '../foundation/handle';
import { markPendingDeviceTransfer } from '../foundation/pendingDeviceTransfer';
import type { Conversations, Did, People, RestoredHistory } from '../foundation/records';
import type { AccountVault, Arrival } from './AccountVault';
import type { AccountPort } from './accountPort';
import type { Gateway } from './accountRequests';
import { type ClearAccount, clearDataKeptForAccount } from './clearAccount';
import type { CarriedContact } from './migrationLink';
import { type ArrivingPassword, checkTypedPassword } from './ownPassword';
import { isTooShort } from './passwordBox';
import { type DeviceState, type InstallMode, planInstall } from './planInstall';
import type { AccountKeys } from './readSecret';
import { CONTACT_LIST_DUE_KEY } from './signIn';
import type { StopSession } from './signOutWipe';
import {
  type AccountHere,
  accountInVault,
  getVaultHints,
  hasVault,
  isSealed,
  lacksHistory,
  openVault,
  readSealed,
} from './vaultRecord';

/** Roughly how much storage a message needs in addition to its text. Serves to check whether arriving chats have enough space. */
const STORAGE_OVERHEAD_PER_MESSAGE_BYTES = 300;

export type ArrivingAccount = ArrivingPassword & {
  /** The recovery phrase, or the private key of an account without one. */
  secret: string;
  quorId?: string;
  /** True if the user has just chosen this handle for the account. */
  isNewHandle?: boolean;
  nickname?: string;
  /** True if the user has already agreed that the account on this device may be replaced. */
  isAgreed?: boolean;
  contacts?: readonly CarriedContact[];
  /** The account's chats, settings and other data, if they come from another device or a backup. */
  history?: RestoredHistory;
  /** True if the account may be installed without its chats when the device has no space for them. */
  mayLackChats?: boolean;
};
export type InstalledAccount = {
  did: Did;
  sameDid: boolean;
  restoredContacts: number;
  /**
   * True if the account was installed, but its chats could not be stored. At its next start, the app tells the user that they are missing.
   */
  lacksHistory?: boolean;
};

export type InstallAccountDeps = {
  accountVault: Pick<AccountVault, 'createAndLockVault' | 'settleHistory'>;
  port: Pick<AccountPort, 'findHandle' | 'joinPeople' | 'loadPeople' | 'readPeople' | 'restorePeople' | 'saveProfile'>;
  fetch?: Gateway['fetch'];
  /** Stores the chats and contacts of the new account, except for those that this device already has. */
  restoreHistory(history: RestoredHistory): Promise<{ messages: number; contacts: number }>;
  /**
   * Finds this person's handle on this device or in the directory. Makes one up if they have none. Throws if the directory does not answer.
   */
  findHandle(did: Did): Promise<string>;
  /** Whether this many bytes fit on the device after the current account's data is deleted. */
  hasRoomFor(bytes: number): Promise<boolean>;
  /** The account that is signed in in this tab. */
  running(): { did: Did } | null;
  /** The account whose encryption keys are on this device, even if the browser has lost the vault. Throws if there are no readable keys. */
  findKeys(): Promise<Did>;
  stopSession: StopSession;
  clearAccount: ClearAccount;
  /** Asks the user whether the account on this device may be replaced by the one with the handle `arriving`. */
  mayReplace(here: AccountHere, arriving: string): Promise<boolean>;
};

/** Estimates how many bytes chats take on the device. */
export const sizeOfChats = (conversations: Conversations): number =>
  Object.values(conversations)
    .flat()
    .reduce((sum, { text }) => sum + text.length + STORAGE_OVERHEAD_PER_MESSAGE_BYTES, 0);

const hasChats = (history?: RestoredHistory) => Object.keys(history?.conversations ?? {}).length > 0;

/** The account that is being installed, after it was checked, and what was found on this device. Nothing has been changed yet. */
type Arriving = {
  account: ArrivingAccount;
  keys: AccountKeys;
  nickname: string;
  people: People;
  found: DeviceState;
  /** Encrypts the arriving account into a new vault, which replaces the one on this device. */
  lock(arrival?: Arrival): Promise<unknown>;
};

export function createInstallAccount(deps: InstallAccountDeps) {
  const { accountVault, port, restoreHistory, findHandle, hasRoomFor, running, findKeys } = deps;
  const { stopSession, clearAccount, mayReplace } = deps;

  /**
   * Looks up the recovery phrase for this private key in the vault on this device, because the new vault would lose it otherwise. Empty if
   * the password does not open a vault of this account.
   */
  const phraseInVault = async (seedHex: string, password: string): Promise<string> =>
    openVault(password).then(
      (data) => (data.quorSeedHex === seedHex ? data.mnemonic : ''),
      () => '',
    );

  /**
   * Finds out whose chats are on this device while nobody is signed in: the account could not start, or the browser lost its vault. Null if
   * there are no chats, "unknown" if their owner cannot be determined.
   */
  async function findOwner(): Promise<Did | 'unknown' | null> {
    // An unreadable database counts as empty, because the app creates a new one.
    if (isSealed() || !(await port.loadPeople().catch(() => null))) return null;
    return (hasVault() && getVaultHints()?.did) || findKeys().catch(() => 'unknown');
  }

  function describeDevice(owner: Did | 'unknown' | null, arriving: Did): DeviceState {
    const hints = hasVault() ? getVaultHints() : null;
    return {
      whose: sameDid(owner, arriving) ? 'same' : owner ? 'other' : 'nobody',
      isRunning: running() !== null,
      vault: hints && { isSame: sameDid(hints.did, arriving), hasWords: hints.evmAddress !== '' },
    };
  }

  async function mayReplaceAccount(owner: Did | 'unknown' | null, arriving: string): Promise<boolean> {
    const quorId = owner && owner !== 'unknown' ? await port.findHandle(owner) : null;
    return mayReplace(accountInVault() ?? { quorId, wayBack: 'secret' }, arriving);
  }

  async function join({ account: { history }, people }: Arriving): Promise<true> {
    // The account may have been marked as moved to another device. Remove that mark, because the user wants the account here again.
    departure.reset();
    await port.restorePeople(people);
    const added = history && (await restoreHistory(history));
    if (history) accountVault.settleHistory(hasChats(history));
    // Friends still use their encryption sessions with the user's other device. After the next login, this device begins a new session with
    // each of them.
    if (added?.messages || added?.contacts) markPendingDeviceTransfer();
    return true;
  }

  async function lockAnew(arriving: Arriving): Promise<true> {
    // If the browser lost the vault, it has probably also lost the list of blocked people. So fetch the contact list from the gateway.
    if (!arriving.found.vault) writeLocal(CONTACT_LIST_DUE_KEY, '1');
    await arriving.lock();
    return join(arriving);
  }

  /** Stores the profile and chats of the new account. Returns false if the chats could not be stored. */
  async function fillHistory({ account: { history }, nickname }: Arriving, hasRoom: boolean): Promise<boolean> {
    if (!history) return true;
    const { avatarEmoji, avatarRef } = history.account;
    port.saveProfile({ nickname, avatarEmoji, avatarRef });
    try {
      await restoreHistory(hasRoom ? history : { ...history, conversations: {} });
      return hasRoom;
    } catch (error) {
      // Continue without the chats: the account works, and the chats are still on the other device or in the backup.
      console.error('[InstallAccount] chats not stored', error);
      return false;
    }
  }

  /** Replaces everything on the device with the new account. Returns false if its chats could not be stored. */
  async function moveIn(arriving: Arriving): Promise<boolean> {
    const { account, keys, people, found, lock } = arriving;
    const { history, isNew } = account;
    const hasRoom = !history || (await hasRoomFor(sizeOfChats(history.conversations)));
    if (!hasRoom && !account.mayLackChats) throw new ErrorForUser('common.storageFull');
    // If the same account signed out on this device before, its contact list is still in the vault, encrypted.
    const sealed = await readSealed(keys.quorSeedHex);
    const resume = await stopSession();
    let isStored = false;
    let isWhole = true;
    try {
      await endAccountElsewhere(() =>
        lock({
          people: sealed ? port.joinPeople(people, port.readPeople(sealed.people)) : people,
          isDue: !isNew && (sealed?.isDue ?? true),
          clear() {
            isStored = true;
            if (!found.vault?.isSame) clearDataKeptForAccount();
            return clearAccount();
          },
          async fill() {
            if (!isNew) markPendingDeviceTransfer();
            isWhole = await fillHistory(arriving, hasRoom);
            const hasAllChats = isNew || (isWhole && hasChats(history));
            return {
              ...(history && isWhole && { lacksHistory: undefined }),
              ...(hasAllChats && { chatsSince: undefined }),
            };
          },
        }),
      );
    } catch (error) {
      if (!isStored) resume();
      throw error;
    }
    return isWhole;
  }

  /**
   * The ways to install an account. If the same account is already on the device, its vault is kept (`join`) or replaced (`lockAnew`).
   * Otherwise everything on the device is deleted first (`moveIn`). Each function returns false if the account's chats could not be stored.
   */
  const ways: Readonly<Record<InstallMode, (arriving: Arriving) => Promise<boolean>>> = { join, lockAnew, moveIn };

  /**
   * Checks the recovery phrase or private key and the password, and decides how to install the account. Throws if one of them is invalid.
   */
  async function checkAccount({ secret, password }: ArrivingAccount) {
    const { readSecret } = await import('./readSecret');
    const keys = await readSecret(secret);
    if (!keys) throw new Error('No valid mnemonic or private key found in migration payload');
    const owner = running()?.did ?? (await findOwner());
    const found = describeDevice(owner, keys.did);
    const hasPassword = password !== undefined;
    keys.mnemonic ||= hasPassword ? await phraseInVault(keys.quorSeedHex, password) : '';
    const plan = planInstall(found, { hasPassword, hasWords: keys.mnemonic !== '' });
    if (plan.way !== 'join' && isTooShort(password ?? ''))
      throw new Error('A secure vault passphrase of at least 6 characters is required');
    return { ...plan, keys, found, owner };
  }

  /**
   * Before anything on this device changes, asks the gateway whether the password is the one that the user has on all devices. Returns a
   * function that creates the vault.
   */
  async function prepareVault({ account, keys, found, nickname }: Omit<Arriving, 'lock'>, quorId: string) {
    const { secret, password = '', history, isNew, isNewHandle } = account;
    const known = await checkTypedPassword(deps, account, keys, quorId);
    return (arrival?: Arrival) =>
      accountVault.createAndLockVault(keys.mnemonic || secret, quorId, nickname, password, {
        ...known,
        isNewHandle: isNew || isNewHandle,
        // If the account was installed here before without its chats, keep the mark that they are missing.
        hasHistory: hasChats(history) || (found.vault?.isSame && lacksHistory()),
        ...arrival,
      });
  }

  /**
   * Installs an account on this device. Returns null if the user decides to keep the account that is already here. Throws before anything
   * has changed if the recovery phrase, private key or password is invalid. Afterwards the page must reload if an account was signed in.
   */
  return async (account: ArrivingAccount): Promise<InstalledAccount | null> => {
    const { way, mustAsk, keys, found, owner } = await checkAccount(account);
    const { contacts = [], history } = account;
    const given = normalizeQuorId(account.quorId ?? history?.account.quorId ?? '');
    const quorId = given || (way === 'join' ? '' : await findHandle(keys.did));
    if (mustAsk && !account.isAgreed && !(await mayReplaceAccount(owner, quorId))) return null;

    const nickname = account.nickname?.trim() || history?.nickname || quorId;
    const people = port.readPeople({ ...history, ...history?.account, contacts: history?.contacts ?? contacts });
    const arriving = { account, keys, nickname, people, found };
    const lock = await prepareVault(arriving, quorId);
    // People who already had an account do not need the introduction. Store that before the vault is written, because the page may close right
    // afterwards.
    if (!account.isNew) deviceSettings.isWelcomed.set(true);
    const isWhole = await ways[way]({ ...arriving, lock });
    return {
      did: keys.did,
      sameDid: found.whose === 'same',
      restoredContacts: people.contacts.length,
      ...(!isWhole && { lacksHistory: hasChats(history) }),
    };
  };
}

export type InstallAccount = ReturnType<typeof createInstallAccount>;
