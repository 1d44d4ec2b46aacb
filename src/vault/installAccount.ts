/**
 * The one way in which an account arrives on this device: made in the gate, restored, or scanned from another phone. What
 * ran stops in every tab, and nothing of another account stays.
 */
import { endAccountElsewhere } from '../crypto/endAccountElsewhere';
import { writeLocal } from '../device/localStore';
import { departure } from '../foundation/departure';
import { sameDid } from '../foundation/did';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { normalizeQuorId } from '../foundation/handle';
import { markPendingDeviceTransfer } from '../foundation/pendingDeviceTransfer';
import type { Conversations, Did, RestoredHistory } from '../foundation/records';
import type { AccountVault } from './AccountVault';
import type { AccountPort } from './accountPort';
import { type ClearAccount, clearWhatWaits } from './clearAccount';
import type { CarriedContact } from './migrationLink';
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

/** A message takes so much room besides its text. */
const ROW_BYTES = 300;

export type ArrivingAccount = {
  /** The phrase, or the private key of an account without one. */
  secret: string;
  quorId?: string;
  /** Nobody had the handle until now. */
  isNewHandle?: boolean;
  nickname?: string;
  /**
   * Opens the vault that keeps the account from now on. Only the account that runs here already may come without one:
   * its vault stays as it is then.
   */
  password?: string;
  /** Made here and now: nobody else knows more of it. */
  isNew?: boolean;
  /** The user has said already that the account which is here may go. */
  isAgreed?: boolean;
  /** The gateway's copy opened with this very password. */
  isKnownPassword?: boolean;
  /** When that was set, as far as the gateway knows. */
  passwordSetAt?: number;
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

export function createInstallAccount(deps: InstallAccountDeps) {
  const { accountVault, port, restoreHistory, findHandle, hasRoomFor, running, findKeys } = deps;
  const { stopSession, clearAccount, mayReplace } = deps;

  /**
   * A bare key must not take the place of the phrase that lies there: the password finds it. Null when it does not open this very
   * account.
   */
  const phraseInVault = async (seedHex: string, password: string): Promise<string | null> =>
    openVault(password).then(
      (data) => (data.quorSeedHex === seedHex ? data.mnemonic : null),
      () => null,
    );

  /**
   * Whose chats lie here, though nobody's session runs: the account could not be started, or the browser has lost its vault. Null for
   * nobody's, "unknown" when nothing here tells.
   */
  async function findOwner(): Promise<Did | 'unknown' | null> {
    // A database that cannot be read is made anew.
    if (isSealed() || !(await port.loadPeople().catch(() => null))) return null;
    return (hasVault() && getVaultHints()?.did) || findKeys().catch(() => 'unknown');
  }

  /**
   * Null when the user keeps the account that is here. Fails before anything has changed when the secret or the password is no
   * good. A page whose session ran reloads afterwards; the gate just goes on.
   */
  return async (account: ArrivingAccount): Promise<InstalledAccount | null> => {
    const { secret, password = '', contacts = [], history } = account;
    const { readSecret } = await import('./readSecret');
    const keys = await readSecret(secret);
    if (!keys) throw new Error('No valid mnemonic or private key found in migration payload');
    const { did, quorSeedHex } = keys;
    const owner = running()?.did ?? (await findOwner());
    const isSame = sameDid(owner, did);
    const keepsVault = isSame && account.password === undefined && hasVault();
    if (!keepsVault && password.trim().length < 6)
      throw new Error('A secure vault passphrase of at least 6 characters is required');
    const given = normalizeQuorId(account.quorId ?? history?.account.quorId ?? '');
    const quorId = given || (keepsVault ? '' : await findHandle(did));
    const nickname = account.nickname?.trim() || history?.nickname || quorId;
    const arriving = port.readPeople({ ...history, ...history?.account, contacts: history?.contacts ?? contacts });
    const result: InstalledAccount = { did, sameDid: isSame, restoredContacts: arriving.contacts.length };

    const hasHistory = Object.keys(history?.conversations ?? {}).length > 0;
    const phrase = keys.mnemonic || (keepsVault ? null : await phraseInVault(quorSeedHex, password));
    const inVault = accountInVault();
    /** Words that this account would lose to a bare key. */
    const hidesWords = !keepsVault && !phrase && Boolean(inVault && getVaultHints()?.evmAddress);
    const chosen = {
      isNewPassword: !account.isKnownPassword,
      isKnownPassword: account.isKnownPassword,
      passwordSetAt: account.passwordSetAt,
      isNewHandle: account.isNew || account.isNewHandle,
    };
    const isOther = !isSame && (inVault ? !sameDid(getVaultHints()?.did, did) : owner !== null);
    // The only words of the account that is here may lie in its vault.
    if ((isOther || (hidesWords && !running())) && !account.isAgreed) {
      const quorIdHere = owner && owner !== 'unknown' ? await port.findHandle(owner) : null;
      const here = inVault ?? { quorId: quorIdHere, wayBack: 'secret' };
      if (!(await mayReplace(here, quorId))) return null;
    }

    if (isSame) {
      // The user wants it here, wherever it went before.
      departure.reset();
      // The browser has lost what lay beside its chats, such as who is blocked.
      if (!inVault) writeLocal(PEOPLE_DUE_KEY, '1');
      // There is nothing to clear, and while the account runs the vault may go on holding its words.
      if (!keepsVault && !(hidesWords && running()))
        await accountVault.createAndLockVault(phrase || secret, quorId, nickname, password, {
          ...chosen,
          hasHistory: hasHistory || lacksHistory(),
        });
      await port.restorePeople(arriving);
      const added = history && (await restoreHistory(history));
      if (history) accountVault.settleHistory();
      // Friends may have begun sessions with a device that this one has taken the place of.
      if (added?.messages || added?.contacts) markPendingDeviceTransfer();
      return result;
    }

    const hasRoom = !history || (await hasRoomFor(sizeOfChats(history.conversations)));
    if (!hasRoom && !account.mayLackChats) throw new ErrorForUser('common.storageFull');

    // Somebody who signed out here and now comes back by another way.
    const sealed = await readSealed(quorSeedHex);
    const people = sealed ? port.joinPeople(arriving, port.readPeople(sealed.people)) : arriving;
    const isDue = !account.isNew && (sealed?.isDue ?? true);
    const resume = await stopSession();
    let isStored = false;
    try {
      await endAccountElsewhere(() =>
        accountVault.createAndLockVault(phrase || secret, quorId, nickname, password, {
          ...chosen,
          people,
          isDue,
          clear() {
            isStored = true;
            if (isOther || !inVault) clearWhatWaits();
            return clearAccount();
          },
          async fill() {
            if (!account.isNew) markPendingDeviceTransfer();
            if (!history) return {};
            const { avatarEmoji, avatarRef } = history.account;
            port.saveProfile({ nickname, avatarEmoji, avatarRef });
            try {
              await restoreHistory(hasRoom ? history : { ...history, conversations: {} });
              if (!hasRoom) throw new ErrorForUser('common.storageFull');
              return { lacksHistory: undefined };
            } catch (error) {
              // Without its chats it is still the account, and these lie where they came from.
              console.error('[InstallAccount] chats not stored', error);
              result.lacksHistory = hasHistory;
              return {};
            }
          },
          // It may have come before, without them.
          hasHistory: hasHistory || (!isOther && lacksHistory()),
        }),
      );
    } catch (error) {
      if (!isStored) resume();
      throw error;
    }
    return result;
  };
}

export type InstallAccount = ReturnType<typeof createInstallAccount>;
