/**
 * The one way in which an account arrives on this device: made in the gate, restored, or scanned from another phone. What
 * ran stops in every tab, and nothing of another account stays.
 */
import { endAccountElsewhere } from '../crypto/endAccountElsewhere';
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
import type { StopSession } from './signOutWipe';
import { getVaultHints, hasVault, isSignedOut, lacksHistory, openVault, readSealed } from './vaultRecord';

/** A message takes so much room besides its text. */
const ROW_BYTES = 300;

export type ArrivingAccount = {
  /** The phrase, or the private key of an account without one. */
  secret: string;
  quorId?: string;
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
  contacts?: readonly CarriedContact[];
  /** From another device: its chats, and everything else that hangs on the account. */
  history?: RestoredHistory;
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
  port: Pick<AccountPort, 'joinPeople' | 'loadPeople' | 'readPeople' | 'restorePeople' | 'saveProfile'>;
  /** Adds what this device lacks. */
  restoreHistory(history: RestoredHistory): Promise<{ messages: number; contacts: number }>;
  /** Fails when the directory does not say whether this person has one. */
  findHandle(did: Did): Promise<string>;
  /** Once everything has gone that is here now. */
  hasRoomFor(bytes: number): Promise<boolean>;
  /** The account whose session runs in this tab. */
  running(): { did: Did } | null;
  stopSession: StopSession;
  clearAccount: ClearAccount;
  /** Asks whether the account of this device may give way. Both are named by their handles. */
  mayReplace(here: string, arriving: string): Promise<boolean>;
};

/** About as much room as they take. */
export const sizeOfChats = (conversations: Conversations): number =>
  Object.values(conversations)
    .flat()
    .reduce((sum, { text }) => sum + text.length + ROW_BYTES, 0);

export function createInstallAccount(deps: InstallAccountDeps) {
  const { accountVault, port, restoreHistory, findHandle, hasRoomFor, running, stopSession, clearAccount, mayReplace } =
    deps;

  /** A bare key must not take the place of the phrase that lies there: the password finds it. */
  const phraseInVault = async (seedHex: string, password: string): Promise<string> =>
    openVault(password).then(
      ({ data }) => (data.quorSeedHex === seedHex ? data.mnemonic : ''),
      () => '',
    );

  /** Its chats lie here, though it could not be started: whoever has its words may not have its password. */
  const isStoredHere = async (evmAddress: string): Promise<boolean> =>
    evmAddress !== '' &&
    hasVault() &&
    !isSignedOut() &&
    getVaultHints()?.evmAddress === evmAddress &&
    // A database that cannot be read is made anew.
    (await port.loadPeople().catch(() => null)) !== null;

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
    const isSame = sameDid(running()?.did, did) || (!running() && (await isStoredHere(keys.evmAddress)));
    const keepsVault = isSame && account.password === undefined && hasVault();
    if (!keepsVault && password.trim().length < 6)
      throw new Error('A secure vault passphrase of at least 6 characters is required');
    const given = normalizeQuorId(account.quorId ?? history?.account.quorId ?? '');
    const quorId = given || (keepsVault ? '' : await findHandle(did));
    const nickname = account.nickname?.trim() || history?.nickname || quorId;
    const arriving = port.readPeople({ ...history, ...history?.account, contacts: history?.contacts ?? contacts });
    const result: InstalledAccount = { did, sameDid: isSame, restoredContacts: arriving.contacts.length };

    const hasHistory = Object.keys(history?.conversations ?? {}).length > 0;
    const found = keys.mnemonic || keepsVault ? '' : await phraseInVault(quorSeedHex, password);
    const phrase = keys.mnemonic || found;
    const isNewPassword = !account.isKnownPassword;
    if (isSame) {
      // The user wants it here, wherever it went before.
      departure.reset();
      // It runs already: there is nothing to clear, and a vault that is locked may hold the phrase.
      if (!keepsVault && (phrase || !hasVault()))
        await accountVault.createAndLockVault(phrase || secret, quorId, nickname, password, {
          isNewPassword,
          hasHistory: hasHistory || lacksHistory(),
        });
      await port.restorePeople(arriving);
      const added = history && (await restoreHistory(history));
      if (history) accountVault.settleHistory();
      // Friends may have begun sessions with a device that this one has taken the place of.
      if (added?.messages || added?.contacts) markPendingDeviceTransfer();
      return result;
    }

    // The only words of the other one may lie here.
    const wasHere = hasVault();
    const here = wasHere && !found ? getVaultHints() : null;
    const isOther = here && (here.evmAddress ? here.evmAddress !== keys.evmAddress : here.quorId !== quorId);
    if (isOther && !account.isAgreed && !(await mayReplace(here.quorId, quorId))) return null;

    if (history && !(await hasRoomFor(sizeOfChats(history.conversations))))
      throw new ErrorForUser('common.storageFull');

    // Somebody who signed out here and now comes back by another way.
    const sealed = await readSealed(quorSeedHex);
    const people = sealed ? port.joinPeople(arriving, port.readPeople(sealed.people)) : arriving;
    const isDue = !account.isNew && (sealed?.isDue ?? true);
    const resume = await stopSession();
    let isStored = false;
    try {
      await endAccountElsewhere(() =>
        accountVault.createAndLockVault(phrase || secret, quorId, nickname, password, {
          isNewPassword,
          people,
          isDue,
          clear() {
            isStored = true;
            if (isOther || !wasHere) clearWhatWaits();
            return clearAccount();
          },
          async fill() {
            if (!account.isNew) markPendingDeviceTransfer();
            if (!history) return {};
            const { avatarEmoji, avatarRef } = history.account;
            port.saveProfile({ nickname, avatarEmoji, avatarRef });
            try {
              await restoreHistory(history);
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
