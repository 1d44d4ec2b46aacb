/**
 * Every account arrives on this device through `installAccount`: made in the gate, restored, or moved from another device. `wayIn`
 * decides what becomes of the account that is here, and one function for each way does it.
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
import { type ClearAccount, clearWhatWaits } from './clearAccount';
import type { CarriedContact } from './migrationLink';
import { type ArrivingPassword, judgePassword } from './ownPassword';
import { isTooShort } from './passwordBox';
import type { AccountKeys } from './readSecret';
import { PEOPLE_DUE_KEY } from './signIn';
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
import { type Found, type Way, wayIn } from './wayIn';

/** A message takes so much room besides its text. */
const ROW_BYTES = 300;

export type ArrivingAccount = ArrivingPassword & {
  /** The phrase, or the private key of an account without one. */
  secret: string;
  quorId?: string;
  /** Nobody had the handle until now. */
  isNewHandle?: boolean;
  nickname?: string;
  /** The user has said already that the account which is here may go. */
  isAgreed?: boolean;
  contacts?: readonly CarriedContact[];
  /** From another device: its chats, and everything else that hangs on the account. */
  history?: RestoredHistory;
  /** Where there is no room for them, it comes without. */
  mayLackChats?: boolean;
};
export type InstalledAccount = {
  did: Did;
  sameDid: boolean;
  restoredContacts: number;
  /** Its chats could not be stored. The app says so from the next start on. */
  lacksHistory?: boolean;
};

export type InstallAccountDeps = {
  accountVault: Pick<AccountVault, 'createAndLockVault' | 'settleHistory'>;
  port: Pick<AccountPort, 'findHandle' | 'joinPeople' | 'loadPeople' | 'readPeople' | 'restorePeople' | 'saveProfile'>;
  fetch?: Gateway['fetch'];
  /** Adds what this device lacks. */
  restoreHistory(history: RestoredHistory): Promise<{ messages: number; contacts: number }>;
  /** Fails when the directory does not say whether this person has one. */
  findHandle(did: Did): Promise<string>;
  /** Once everything has gone that is here now. */
  hasRoomFor(bytes: number): Promise<boolean>;
  /** The account whose session runs in this tab. */
  running(): { did: Did } | null;
  /** Whose keys lie on this device, also where the browser has lost the vault. Fails when there are none that can be read. */
  findKeys(): Promise<Did>;
  stopSession: StopSession;
  clearAccount: ClearAccount;
  /** Asks whether the account of this device may give way to the one with this handle. */
  mayReplace(here: AccountHere, arriving: string): Promise<boolean>;
};

/** About as much room as they take. */
export const sizeOfChats = (conversations: Conversations): number =>
  Object.values(conversations)
    .flat()
    .reduce((sum, { text }) => sum + text.length + ROW_BYTES, 0);

const hasChats = (history?: RestoredHistory) => Object.keys(history?.conversations ?? {}).length > 0;

/** An account that was checked, and what is here. Nothing has changed yet. */
type Arriving = {
  account: ArrivingAccount;
  keys: AccountKeys;
  nickname: string;
  people: People;
  found: Found;
  /** Locks it into a vault of its own, which takes the place of the one that is here. */
  lock(arrival?: Arrival): Promise<unknown>;
};

export function createInstallAccount(deps: InstallAccountDeps) {
  const { accountVault, port, restoreHistory, findHandle, hasRoomFor, running, findKeys } = deps;
  const { stopSession, clearAccount, mayReplace } = deps;

  /**
   * The phrase of this private key, from the vault that is here: the new vault would lose it otherwise. Empty when the password does not
   * open a vault of this account.
   */
  const phraseInVault = async (seedHex: string, password: string): Promise<string> =>
    openVault(password).then(
      (data) => (data.quorSeedHex === seedHex ? data.mnemonic : ''),
      () => '',
    );

  /**
   * Whose chats lie here while no session runs, because the account could not start or the browser has lost its vault. Null when there
   * are none, "unknown" when nothing here says whose they are.
   */
  async function findOwner(): Promise<Did | 'unknown' | null> {
    // A database that cannot be read is made anew.
    if (isSealed() || !(await port.loadPeople().catch(() => null))) return null;
    return (hasVault() && getVaultHints()?.did) || findKeys().catch(() => 'unknown');
  }

  function lookAround(owner: Did | 'unknown' | null, arriving: Did): Found {
    const hints = hasVault() ? getVaultHints() : null;
    return {
      whose: sameDid(owner, arriving) ? 'same' : owner ? 'other' : 'nobody',
      isRunning: running() !== null,
      vault: hints && { isSame: sameDid(hints.did, arriving), hasWords: hints.evmAddress !== '' },
    };
  }

  async function mayTakeItsPlace(owner: Did | 'unknown' | null, arriving: string): Promise<boolean> {
    const quorId = owner && owner !== 'unknown' ? await port.findHandle(owner) : null;
    return mayReplace(accountInVault() ?? { quorId, wayBack: 'secret' }, arriving);
  }

  async function join({ account: { history }, people }: Arriving): Promise<true> {
    // The user wants it here, wherever it went before.
    departure.reset();
    await port.restorePeople(people);
    const added = history && (await restoreHistory(history));
    if (history) accountVault.settleHistory(hasChats(history));
    // Friends may have begun sessions with a device that this one has taken the place of.
    if (added?.messages || added?.contacts) markPendingDeviceTransfer();
    return true;
  }

  async function lockAnew(arriving: Arriving): Promise<true> {
    // The browser has lost what lay beside its chats, such as who is blocked.
    if (!arriving.found.vault) writeLocal(PEOPLE_DUE_KEY, '1');
    await arriving.lock();
    return join(arriving);
  }

  /** False when it comes without its chats. */
  async function fillHistory({ account: { history }, nickname }: Arriving, hasRoom: boolean): Promise<boolean> {
    if (!history) return true;
    const { avatarEmoji, avatarRef } = history.account;
    port.saveProfile({ nickname, avatarEmoji, avatarRef });
    try {
      await restoreHistory(hasRoom ? history : { ...history, conversations: {} });
      return hasRoom;
    } catch (error) {
      // Without its chats it is still the account, and these lie where they came from.
      console.error('[InstallAccount] chats not stored', error);
      return false;
    }
  }

  /** False when it comes without its chats. */
  async function moveIn(arriving: Arriving): Promise<boolean> {
    const { account, keys, people, found, lock } = arriving;
    const { history, isNew } = account;
    const hasRoom = !history || (await hasRoomFor(sizeOfChats(history.conversations)));
    if (!hasRoom && !account.mayLackChats) throw new ErrorForUser('common.storageFull');
    // The account may have signed out here, and left its people sealed.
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
            if (!found.vault?.isSame) clearWhatWaits();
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

  /** False when it comes without its chats. */
  const ways: Readonly<Record<Way, (arriving: Arriving) => Promise<boolean>>> = { join, lockAnew, moveIn };

  /** Fails when the secret or the password is no good. */
  async function examine({ secret, password }: ArrivingAccount) {
    const { readSecret } = await import('./readSecret');
    const keys = await readSecret(secret);
    if (!keys) throw new Error('No valid mnemonic or private key found in migration payload');
    const owner = running()?.did ?? (await findOwner());
    const found = lookAround(owner, keys.did);
    const hasPassword = password !== undefined;
    keys.mnemonic ||= hasPassword ? await phraseInVault(keys.quorSeedHex, password) : '';
    const plan = wayIn(found, { hasPassword, hasWords: keys.mnemonic !== '' });
    if (plan.way !== 'join' && isTooShort(password ?? ''))
      throw new Error('A secure vault passphrase of at least 6 characters is required');
    return { ...plan, keys, found, owner };
  }

  /** Asks the gateway about the password first, while nothing on the device has changed. */
  async function prepareVault({ account, keys, found, nickname }: Omit<Arriving, 'lock'>, quorId: string) {
    const { secret, password = '', history, isNew, isNewHandle } = account;
    const known = await judgePassword(deps, account, keys, quorId);
    return (arrival?: Arrival) =>
      accountVault.createAndLockVault(keys.mnemonic || secret, quorId, nickname, password, {
        ...known,
        isNewHandle: isNew || isNewHandle,
        // It may have come before, without them.
        hasHistory: hasChats(history) || (found.vault?.isSame && lacksHistory()),
        ...arrival,
      });
  }

  /**
   * Null when the user keeps the account that is here. Fails before anything has changed when the secret or the password is no
   * good. A page whose session ran reloads afterwards; the gate just goes on.
   */
  return async (account: ArrivingAccount): Promise<InstalledAccount | null> => {
    const { way, mustAsk, keys, found, owner } = await examine(account);
    const { contacts = [], history } = account;
    const given = normalizeQuorId(account.quorId ?? history?.account.quorId ?? '');
    const quorId = given || (way === 'join' ? '' : await findHandle(keys.did));
    if (mustAsk && !account.isAgreed && !(await mayTakeItsPlace(owner, quorId))) return null;

    const nickname = account.nickname?.trim() || history?.nickname || quorId;
    const people = port.readPeople({ ...history, ...history?.account, contacts: history?.contacts ?? contacts });
    const arriving = { account, keys, nickname, people, found };
    const lock = await prepareVault(arriving, quorId);
    // The owner of an older account knows the app. Noted first, since the page may end as soon as the vault is there.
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
