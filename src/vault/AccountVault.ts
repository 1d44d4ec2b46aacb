/**
 * The account on this device: its recovery phrase and private key, encrypted with the user's password. They are in memory only while the
 * vault is unlocked. Every page load starts with a locked vault.
 */
import { withAccountLock } from '../crypto/endAccountElsewhere';
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { removeSession } from '../device/sessionStore';
import { StorageQuota } from '../device/storageQuota';
import { laterThan } from '../foundation/clock';
import { authHeadersForDid } from '../foundation/daemonTokens';
import { sameDid } from '../foundation/did';
import { ErrorForUser } from '../foundation/ErrorForUser';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { normalizeQuorId } from '../foundation/handle';
import { resolveHttpBase } from '../foundation/origin';
import { markPendingDeviceTransfer } from '../foundation/pendingDeviceTransfer';
import type { Contact, People } from '../foundation/records';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import type { AccountPort } from './accountPort';
import { findPhraseCopy } from './accountRequests';
import { BiometricKeystoreBridge } from './BiometricKeystoreBridge';
import type { NoCloudCopy } from './cloudCopy';
import { normalizePassword } from './passwordBox';
import { readPinBridge, writePinBridge } from './pinBridge';
import { CONTACT_LIST_DUE_KEY, createSignIn, type StartCrypto } from './signIn';
import { appLockPin, isSixDigits, paymentPin } from './storedPins';
import {
  accountInVault,
  type ChosenHandle,
  changeVault,
  chatsSince,
  currentClockCorrection,
  extrasToKeep,
  getVaultHints,
  hasVault,
  isErased,
  isOwnPassword,
  isSealed,
  lacksHistory,
  openVault,
  passwordSetAt,
  sealForSignIn,
  storeErased,
  storeVault,
  VAULT_KEY,
  type VaultData,
  type VaultExtras,
  type VaultHints,
  vaultRevision,
} from './vaultRecord';

const DELETE_PASSWORD_FROM_MEMORY_AFTER_INACTIVITY_MS = 900_000;
/** Names under which a browser may still store an account without encryption. The app only deletes such records. */
const UNENCRYPTED_ACCOUNT_KEYS: readonly LocalKey[] = [
  'halvex_device_secret_seed_v1',
  'halvex_vault_bio_bridge_v1',
  'halvex_persistent_session_v2',
  'quor_vault_persistent_session_v1',
];

export type AccountVaultDeps = {
  port: AccountPort;
  fetch?: typeof fetchWithTimeout;
  now?(): number;
  biometrics?: BiometricKeystoreBridge;
  startCrypto?: StartCrypto;
};
type CopyOptions = { setAt?: number; isOwn?: boolean; contacts?: readonly Contact[] };
type Session = { readonly data: Readonly<VaultData>; readonly password: string; readonly seal: string | undefined };

/** What is known about an account with which the user is signing in on this device. */
export type Arrival = {
  /** True if the user is setting a new password now, which replaces the old one on all their devices. */
  isNewPassword?: boolean;
  /**
   * True if the password has decrypted the copy of the recovery phrase at the gateway. It is then the account's
   * password on all devices.
   */
  isKnownPassword?: boolean;
  /** When the password was set. 0 or undefined if unknown. */
  passwordSetAt?: number;
  /** True if the user has just chosen a new handle for this account. */
  isNewHandle?: boolean;
  /** The contact list that comes with the account. Undefined if the account is already signed in here. */
  people?: People;
  /** True if the gateway may know more contacts of this account than `people` contains. */
  isDue?: boolean;
  /** Deletes the data of the account that was on this device before. */
  clear?(): Promise<unknown>;
  /**
   * Stores the rest of the account, such as its chats, and returns further changes to the vault. If the page closes before this is done,
   * the app deletes this data at its next start. The user can then sign in with the password, but without the chats.
   */
  fill?(): Promise<VaultExtras>;
  /** True if chats are installed together with the account. */
  hasHistory?: boolean;
};

export function createAccountVault({
  port,
  fetch,
  now = () => Date.now(),
  biometrics = BiometricKeystoreBridge,
  startCrypto,
}: AccountVaultDeps) {
  const signIn = createSignIn({ port, startCrypto });
  let session: Session | null = null;
  let idleTimeoutMs = DELETE_PASSWORD_FROM_MEMORY_AFTER_INACTIVITY_MS;
  let lastActive = { at: 0, ranFor: 0 };
  let idleTimer: ReturnType<typeof setTimeout> | undefined;
  let stopListening: (() => void)[] = [];

  function close(): void {
    session = null;
    clearTimeout(idleTimer);
    for (const stop of stopListening) stop();
    stopListening = [];
    for (const key of UNENCRYPTED_ACCOUNT_KEYS) removeLocal(key);
    removeSession('halvex_unlocked_session_v2');
  }

  function lock(isAutoLock = false): void {
    const wasOpen = session !== null;
    close();
    if (wasOpen) dispatchWindowEvent('halvex:vault:zeroized', { isAutoLock, timestamp: now() });
  }

  const noteActivity = () => {
    lastActive = { at: now(), ranFor: performance.now() };
  };
  /**
   * The time since the user's last activity: the larger one of two measurements. The system clock can be set back, and the page's own clock
   * stops on some sleeping devices.
   */
  const idleMs = () => Math.max(now() - lastActive.at, performance.now() - lastActive.ranFor);

  /**
   * The timer can be late, for example after a laptop slept, so check here, too, whether the vault must be locked. Also lock it if another
   * tab has changed the password: otherwise this tab would write the old password back.
   */
  function current(): Session | null {
    const isIdle = idleTimeoutMs > 0 && idleMs() >= idleTimeoutMs;
    if (session && (isIdle || session.seal !== vaultRevision())) lock(true);
    return session;
  }

  function watchIdle(): void {
    clearTimeout(idleTimer);
    if (current() && idleTimeoutMs) idleTimer = setTimeout(watchIdle, idleTimeoutMs - idleMs());
  }

  /** Runs at every key press and tap, so it sets no new timer. The running timer checks the time of the last activity. */
  function touchActivity(): void {
    if (current()) noteActivity();
  }

  /** A password of 6 digits also becomes the PIN of this device, if there is none. */
  async function adoptPin(password: string): Promise<void> {
    if (!isSixDigits(password)) return;
    const hasPin = paymentPin.isStored() || appLockPin.load();
    await Promise.allSettled([writePinBridge(password, password), hasPin || paymentPin.store(password)]);
  }

  /**
   * If the former password had six digits, `adoptPin` has also made it the payment PIN, and has stored the password encrypted with it.
   * Deletes both, but keeps the payment PIN if there is an app lock.
   */
  function endFormerPins(): void {
    removeLocal('halvex_vault_pin_bridge_v1');
    // With an app lock, the payment PIN is the same as the app lock's PIN, which the user has chosen.
    if (!appLockPin.load()) paymentPin.remove();
  }

  async function open(data: VaultData, password: string): Promise<VaultData> {
    close();
    session = { data, password, seal: vaultRevision() };
    noteActivity();
    watchIdle();
    for (const event of ['pointerdown', 'keydown'] as const) {
      globalThis.addEventListener?.(event, touchActivity, { passive: true });
      stopListening.push(() => globalThis.removeEventListener?.(event, touchActivity));
    }
    await adoptPin(password);
    return { ...data };
  }

  /**
   * Encrypts the recovery phrase for the gateway. Undefined if the account has no phrase, or if the user's other devices may have another
   * password.
   */
  async function copyOf(
    data: VaultData,
    password: string,
    { setAt = passwordSetAt(), isOwn = isOwnPassword(), contacts }: CopyOptions = {},
  ): Promise<VaultExtras['copy']> {
    if (!data.mnemonic || !isOwn) return undefined;
    const { makePhraseCopy } = await import('./cloudCopy');
    return makePhraseCopy(data, password, { passwordSetAt: setAt, contacts });
  }

  /**
   * Encrypts the recovery phrase for the gateway again, because the name, handle or contacts that are encrypted together with it may have
   * changed.
   */
  async function renewCopy({ data, password }: Session, contacts?: readonly Contact[]): Promise<boolean> {
    const copy = await copyOf(data, password, { contacts });
    // If another account was opened in the meantime, do not store this encrypted recovery phrase in that account's vault.
    if (!copy || current()?.data !== data) return false;
    if (!changeVault({ copy })) throw new ErrorForUser('common.storageFull');
    return true;
  }
  const renewSoon = (opened: Session) =>
    void renewCopy(opened).then(
      (isMade) => isMade && dispatchWindowEvent('halvex:vault:copy-made'),
      () => {},
    );

  async function unlockVault(typed: string): Promise<VaultData> {
    const data = await openVault(typed);
    // Another tab may just have finished this sign-in. So check again whether it is still needed, now under the lock, while no other tab
    // can change the account.
    if (isSealed())
      await withAccountLock(
        async () =>
          void (
            isSealed() &&
            (await signIn(data, async () => {
              markPendingDeviceTransfer();
              return {};
            }))
          ),
      );
    else if (!(await port.loadPeople())) writeLocal(CONTACT_LIST_DUE_KEY, '1');
    const opened = await open(data, normalizePassword(typed));
    if (session) renewSoon(session);
    return opened;
  }

  /**
   * The handle under which the gateway stores the encrypted recovery phrase. Undefined if the gateway does not say; it only tells devices
   * that have logged in.
   */
  async function findCopyHandle({ did = '', quorId }: VaultHints): Promise<string | undefined> {
    const headers = authHeadersForDid(did);
    if (!headers.Authorization) return undefined;
    const found = await findPhraseCopy({ httpBase: resolveHttpBase(), fetch, headers }, quorId).catch(() => null);
    return found?.quorId;
  }

  /** A copy of the account's data, or null while the vault is locked. Reading it counts as activity of the user. */
  function getUnlockedData(): VaultData | null {
    touchActivity();
    return session && { ...session.data };
  }

  // Every page load starts with a locked vault.
  close();

  return {
    hasVault,
    isSignedOut: isSealed,
    isErased,
    /** True while the account is signed out, erased or not completely signed in. All data except the vault must then be deleted. */
    hasRemnants: (): boolean => isSealed() || isErased(),
    getVaultHints,
    accountInVault,
    lacksHistory,
    chatsSince,
    /**
     * True if the user must still enter the account's password, because this device was set up with another one. False for accounts without
     * a recovery phrase, which have no copy at the gateway.
     */
    lacksOwnPassword: (): boolean => hasVault() && !isOwnPassword() && Boolean(getVaultHints()?.evmAddress),
    /**
     * Notes that the chats are missing, before they are stored. If the page closes too early, the app finds this note at its next start,
     * and tells the user.
     */
    awaitHistory: (): boolean => changeVault({ lacksHistory: true }),
    /** Removes the mark that chats are missing. Call it when they are stored, or when the user knows that they are missing. */
    settleHistory: (isStored = false): boolean =>
      changeVault({ lacksHistory: undefined, ...(isStored && { chatsSince: undefined }) }),
    isUnlocked: (): boolean => current() !== null && hasVault(),
    getUnlockedData,
    getSessionData: getUnlockedData,

    /**
     * Replaces the account on this device and opens the new one. `secret` is the new account's recovery phrase, or its private key if it
     * has no phrase. Only `installAccount` calls this. If the page closes after the vault was written, the user can sign in to the new
     * account with the password at the next start of the app.
     */
    async createAndLockVault(
      secret: string,
      quorId: string,
      nickname: string,
      typed: string,
      arrival: Arrival = {},
    ): Promise<VaultData> {
      const { isNewPassword, people, isDue = false, clear, fill, hasHistory } = arrival;
      const isOwn = Boolean(isNewPassword || arrival.isKnownPassword);
      const password = normalizePassword(typed);
      if (password.length < 6) throw new Error('Password must be at least 6 characters');
      const { readSecret } = await import('./readSecret');
      const keys = await readSecret(secret);
      if (!keys) throw new Error('No valid mnemonic or private key found');
      const { did, ...secrets } = keys;
      const handle = normalizeQuorId(quorId);
      const name = nickname.trim() || handle;
      const data: VaultData = { ...secrets, quorId: handle, nickname: name, createdAt: now() };
      const former = sameDid(getVaultHints()?.did, did) ? extrasToKeep() : {};
      const setAt = isNewPassword ? laterThan(former.passwordSetAt) : (arrival.passwordSetAt ?? 0);
      const hasHandle = former.did && getVaultHints()?.quorId === handle;
      const quorIdSetAt = hasHandle
        ? former.quorIdSetAt
        : arrival.isNewHandle
          ? laterThan(former.quorIdSetAt)
          : undefined;
      const [sealed, copy] = await Promise.all([
        people && sealForSignIn({ people, isDue }, data.quorSeedHex),
        copyOf(data, password, { setAt, isOwn }),
      ]);
      const dates = {
        passwordSetAt: setAt,
        datedBy: isNewPassword ? currentClockCorrection() : undefined,
        quorIdSetAt,
      };
      const marks = { isOwnPassword: isOwn || undefined, lacksHistory: hasHistory || undefined };
      await storeVault(data, password, { did, ...dates, ...marks, sealed, copy });
      await clear?.();
      if (people) await signIn(data, fill);
      endFormerPins();
      port.registerQuorId(handle, did, name);
      port.saveProfile({ nickname: name });
      void StorageQuota.requestPersistence();
      return open(data, password);
    },

    /** Changes the handle of the open account. */
    async changeQuorId(quorId: string): Promise<void> {
      const opened = current();
      if (!opened) throw new Error('The vault is locked');
      const handle = normalizeQuorId(quorId);
      const { nickname, quorId: former } = opened.data;
      const data = { ...opened.data, quorId: handle, nickname: nickname === former ? handle : nickname };
      const copy = await copyOf(data, opened.password);
      const lasting = extrasToKeep();
      await storeVault(data, opened.password, { ...lasting, quorIdSetAt: laterThan(lasting.quorIdSetAt), copy });
      if (session === opened) session = { ...opened, data, seal: vaultRevision() };
      const { deriveDidFromSeedHex } = await import('./seedDerivation');
      port.registerQuorId(handle, deriveDidFromSeedHex(data.quorSeedHex), data.nickname);
      dispatchWindowEvent('halvex:vault:copy-made');
    },

    /**
     * Takes over a handle that the user chose on another device. The caller encrypts the recovery phrase for the gateway again, under that
     * handle.
     */
    takeHandle({ quorId, setAt }: ChosenHandle): void {
      const isOther = getVaultHints()?.quorId !== quorId;
      if (!changeVault({ quorIdHint: quorId, quorIdSetAt: setAt }) || !isOther) return;
      const opened = current();
      if (opened) session = { ...opened, data: { ...opened.data, quorId } };
      dispatchWindowEvent('halvex:handle:arrived', { quorId });
    },

    /** Changes the display name, which is also encrypted for the gateway together with the recovery phrase. */
    rename(nickname: string): void {
      changeVault({ nicknameHint: nickname });
      const opened = current();
      if (!opened) return;
      session = { ...opened, data: { ...opened.data, nickname } };
      renewSoon(session);
    },

    /** Opens the vault with the password. Throws "Incorrect password", "No vault found on this device" or "Unsupported vault version". */
    unlockVault,

    async unlockWithPinOrPassword(text: string): Promise<VaultData> {
      const typed = text.trim();
      try {
        return await unlockVault(typed);
      } catch (error) {
        const password = isSixDigits(typed) ? await readPinBridge(typed) : null;
        if (password === null) throw error;
        return unlockVault(password);
      }
    },

    /** Whether the phone stores the password, protected by fingerprint or face. */
    hasBiometricBridge: biometrics.hasSealedMarker,
    saveBiometricBridge: biometrics.sealSecret,
    unlockWithBiometric: async (): Promise<VaultData> => unlockVault(await biometrics.unsealSecret()),

    /** Returns the recovery phrase, or the private key of an account without one. Also unlocks the vault. */
    async revealMnemonic(password: string): Promise<string> {
      const { mnemonic, quorSeedHex } = await unlockVault(password);
      return mnemonic || quorSeedHex;
    },

    /**
     * Replaces this device's password with the one that the user set on another device. The new password must decrypt the copy of the
     * recovery phrase at the gateway; if it does not, this returns the reason. Contacts and chats do not change. `filedUnder` is the handle
     * under which the gateway stores that copy. Without it, the handle is looked up in the directory, and becomes this device's handle of
     * the account.
     */
    async takeOverPassword(typed: string, filedUnder?: string): Promise<NoCloudCopy | null> {
      const hints = getVaultHints();
      if (!hints) return 'none';
      const listed = filedUnder ? null : hints.did && (await port.findHandle(hints.did));
      const quorId = listed || hints.quorId;
      // The gateway may still store the encrypted recovery phrase under a former handle.
      const place = filedUnder ?? (await findCopyHandle({ ...hints, quorId })) ?? quorId;
      const { fetchCloudCopy } = await import('./cloudCopy');
      const copy = await fetchCloudCopy({ httpBase: resolveHttpBase(), fetch }, place, typed);
      if (typeof copy === 'string') return copy;
      const { readSecret } = await import('./readSecret');
      const keys = await readSecret(copy.mnemonic);
      // Stop if another tab has installed another account in the meantime.
      if (!keys || !sameDid(getVaultHints()?.did, keys.did)) return 'invalid key';
      const { did, ...secrets } = keys;
      const nickname = hints.nickname === hints.quorId ? quorId : hints.nickname;
      const data: VaultData = { ...secrets, quorId, nickname, createdAt: now() };
      const lasting = extrasToKeep();
      const quorIdSetAt = quorId === hints.quorId ? lasting.quorIdSetAt : undefined;
      const dates = { passwordSetAt: copy.passwordSetAt, datedBy: undefined, quorIdSetAt };
      await storeVault(data, typed, { ...lasting, did, isOwnPassword: true, ...dates });
      endFormerPins();
      await unlockVault(typed);
      return null;
    },

    /** Whether this password opens the vault on this device. Changes nothing. */
    opensWith: (typed: string): Promise<boolean> =>
      openVault(typed).then(
        () => true,
        () => false,
      ),

    /** Makes this device's password the account's password on all devices. */
    async setPasswordEverywhere(typed: string): Promise<void> {
      const data = await openVault(typed);
      const setAt = laterThan(passwordSetAt());
      const copy = await copyOf(data, typed, { setAt, isOwn: true });
      if (!changeVault({ isOwnPassword: true, passwordSetAt: setAt, datedBy: currentClockCorrection(), copy }))
        throw new ErrorForUser('common.storageFull');
      await unlockVault(typed);
    },

    /**
     * Makes a new encrypted copy of the recovery phrase for the gateway. It also contains as many of `contacts` as fit, for gateways that do
     * not store contact lists. False while the vault is locked. The caller uploads the copy.
     */
    makePhraseCopy: async (contacts?: readonly Contact[]): Promise<boolean> => {
      const opened = current();
      return opened !== null && renewCopy(opened, contacts);
    },

    /**
     * Prepares signing out: encrypts the contact list with the account's own key, and marks all other data on this device as garbage. False
     * if this could not be stored; then nothing may be deleted.
     */
    async sealPeople(seedHex: string): Promise<boolean> {
      const people = await port.loadPeople();
      const isDue = !people || readLocal(CONTACT_LIST_DUE_KEY) !== null;
      return changeVault({ sealed: await sealForSignIn({ people, isDue }, seedHex) });
    },

    /** Locks the vault. The chats stay on this device. */
    lock: (): void => lock(),

    /**
     * Marks everything on this device as garbage. Call this before deleting anything else: if the page closes too early, the app continues
     * to delete at its next start.
     */
    eraseVault(): void {
      lock();
      storeErased();
    },

    wipeVault(): void {
      lock();
      for (const key of [VAULT_KEY, 'halvex_vault_pin_bridge_v1', CONTACT_LIST_DUE_KEY] as const) removeLocal(key);
      void biometrics.clearSecret();
    },

    /** Sets after how much time without user activity the vault locks itself; 0 means never. */
    setAutoLockTimeout(ms: number): void {
      idleTimeoutMs = Math.max(0, ms);
      watchIdle();
    },
    getAutoLockTimeout: (): number => idleTimeoutMs,
    touchActivity,
  };
}

export type AccountVault = ReturnType<typeof createAccountVault>;
