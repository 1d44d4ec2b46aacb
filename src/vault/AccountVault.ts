/**
 * The account on this device: recovery phrase and identity seed, encrypted under the user's password, and open in memory
 * while the vault is unlocked. Every page load starts locked.
 */
import { aloneOnDevice } from '../crypto/endAccountElsewhere';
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
import { usualForm } from './passwordBox';
import { readPinBridge, writePinBridge } from './pinBridge';
import { createSignIn, PEOPLE_DUE_KEY, type StartCrypto } from './signIn';
import { appLockPin, isSixDigits, paymentPin } from './storedPins';
import {
  accountInVault,
  type ChosenHandle,
  changeVault,
  chatsSince,
  datedByNow,
  getVaultHints,
  hasVault,
  isErased,
  isOwnPassword,
  isSealed,
  lacksHistory,
  lastingExtras,
  openVault,
  passwordSetAt,
  sealForSignIn,
  sealOfVault,
  storeErased,
  storeVault,
  VAULT_KEY,
  type VaultData,
  type VaultExtras,
  type VaultHints,
} from './vaultRecord';

const DEFAULT_IDLE_TIMEOUT_MS = 900_000;
/** An open account could lie under these names. Nothing writes them. */
const OPEN_ACCOUNT_KEYS: readonly LocalKey[] = [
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

/** How an account comes onto this device. */
export type Arrival = {
  /** The user sets the password now, for all devices. */
  isNewPassword?: boolean;
  /** The gateway's copy opens with it. */
  isKnownPassword?: boolean;
  /** When it was set, as far as somebody knows. */
  passwordSetAt?: number;
  /** The user has just chosen the handle for this account. */
  isNewHandle?: boolean;
  /** Those it brings along. Without them the account runs here already. */
  people?: People;
  /** The gateway may know more people of this account. */
  isDue?: boolean;
  /** Removes what is left of the former account. */
  clear?(): Promise<unknown>;
  /**
   * Stores the rest before the seal is removed, so that the next start goes on if the page ends. Answers what else changes in the vault
   * with that removal.
   */
  fill?(): Promise<VaultExtras>;
  /** Chats are among it. */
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
  let idleTimeoutMs = DEFAULT_IDLE_TIMEOUT_MS;
  let lastActive = { at: 0, ranFor: 0 };
  let idleTimer: ReturnType<typeof setTimeout> | undefined;
  let stopListening: (() => void)[] = [];

  function close(): void {
    session = null;
    clearTimeout(idleTimer);
    for (const stop of stopListening) stop();
    stopListening = [];
    for (const key of OPEN_ACCOUNT_KEYS) removeLocal(key);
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
   * Counts by the clock that went further: the one may be set back, and the other stands still while some devices
   * sleep.
   */
  const idleMs = () => Math.max(now() - lastActive.at, performance.now() - lastActive.ranFor);

  /**
   * The timer may come late, as after a night in a closed laptop: every question looks at the clock. And another tab may have
   * changed the password: this one would bring the former back.
   */
  function current(): Session | null {
    const isIdle = idleTimeoutMs > 0 && idleMs() >= idleTimeoutMs;
    if (session && (isIdle || session.seal !== sealOfVault())) lock(true);
    return session;
  }

  function watchIdle(): void {
    clearTimeout(idleTimer);
    if (current() && idleTimeoutMs) idleTimer = setTimeout(watchIdle, idleTimeoutMs - idleMs());
  }

  /** Runs at every key and pointer event, so it sets no timer: the one that runs looks again by itself. */
  function touchActivity(): void {
    if (current()) noteActivity();
  }

  /** A password of 6 digits is this device's PIN as well, where there is none. */
  async function adoptPin(password: string): Promise<void> {
    if (!isSixDigits(password)) return;
    const hasPin = paymentPin.isStored() || appLockPin.load();
    await Promise.allSettled([writePinBridge(password, password), hasPin || paymentPin.store(password)]);
  }

  /** A password of 6 digits became a PIN as well, see `adoptPin`. That PIN must not outlive the password. */
  function endFormerPins(): void {
    removeLocal('halvex_vault_pin_bridge_v1');
    // The user chose the app lock's PIN, and the payment PIN with it.
    if (!appLockPin.load()) paymentPin.remove();
  }

  async function open(data: VaultData, password: string): Promise<VaultData> {
    close();
    session = { data, password, seal: sealOfVault() };
    noteActivity();
    watchIdle();
    for (const event of ['pointerdown', 'keydown'] as const) {
      globalThis.addEventListener?.(event, touchActivity, { passive: true });
      stopListening.push(() => globalThis.removeEventListener?.(event, touchActivity));
    }
    await adoptPin(password);
    return { ...data };
  }

  /** The phrase's copy for the gateway. Undefined without a phrase, or when the password may not be the account's own. */
  async function copyOf(
    data: VaultData,
    password: string,
    { setAt = passwordSetAt(), isOwn = isOwnPassword(), contacts }: CopyOptions = {},
  ): Promise<VaultExtras['copy']> {
    if (!data.mnemonic || !isOwn) return undefined;
    const { makePhraseCopy } = await import('./cloudCopy');
    return makePhraseCopy(data, password, { passwordSetAt: setAt, contacts });
  }

  /** Makes the phrase's copy anew: name, handle or contacts may have changed since the last one. */
  async function renewCopy({ data, password }: Session, contacts?: readonly Contact[]): Promise<boolean> {
    const copy = await copyOf(data, password, { contacts });
    // Another account may have come meanwhile.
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
    // Another tab may have been quicker.
    if (isSealed())
      await aloneOnDevice(
        async () =>
          void (
            isSealed() &&
            (await signIn(data, async () => {
              markPendingDeviceTransfer();
              return {};
            }))
          ),
      );
    else if (!(await port.loadPeople())) writeLocal(PEOPLE_DUE_KEY, '1');
    const opened = await open(data, usualForm(typed));
    if (session) renewSoon(session);
    return opened;
  }

  /** The handle under which the gateway has the account's copy. It tells only a device that has logged in. */
  async function whereFiled({ did = '', quorId }: VaultHints): Promise<string | undefined> {
    const headers = authHeadersForDid(did);
    if (!headers.Authorization) return undefined;
    const found = await findPhraseCopy({ httpBase: resolveHttpBase(), fetch, headers }, quorId).catch(() => null);
    return found?.quorId;
  }

  /** A copy, or null while locked. Counts as activity. */
  function getUnlockedData(): VaultData | null {
    touchActivity();
    return session && { ...session.data };
  }

  // Every page load starts locked.
  close();

  return {
    hasVault,
    isSignedOut: isSealed,
    isErased,
    /** A page ended while the account left this device, or arrived: what is left here is to be cleared first. */
    hasRemnants: (): boolean => isSealed() || isErased(),
    getVaultHints,
    accountInVault,
    lacksHistory,
    chatsSince,
    /** The account's own password has yet to be asked for. Without a phrase there is no copy that it could open. */
    lacksOwnPassword: (): boolean => hasVault() && !isOwnPassword() && Boolean(getVaultHints()?.evmAddress),
    /** Chats are about to be stored: a page that ends before they are says so at its next start. */
    awaitHistory: (): boolean => changeVault({ lacksHistory: true }),
    /** They are stored, or the user knows that they are missing. */
    settleHistory: (isStored = false): boolean =>
      changeVault({ lacksHistory: undefined, ...(isStored && { chatsSince: undefined }) }),
    isUnlocked: (): boolean => current() !== null && hasVault(),
    getUnlockedData,
    getSessionData: getUnlockedData,

    /**
     * Replaces the stored account and opens it. `secret` is the phrase, or the private key of an account without one. This is
     * one step of `installAccount`, through which every account arrives. From the moment when the record is written it is a
     * sign-in, which goes on at the next start if the page ends.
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
      const password = usualForm(typed);
      if (password.length < 6) throw new Error('Password must be at least 6 characters');
      const { readSecret } = await import('./readSecret');
      const keys = await readSecret(secret);
      if (!keys) throw new Error('No valid mnemonic or private key found');
      const { did, ...secrets } = keys;
      const handle = normalizeQuorId(quorId);
      const name = nickname.trim() || handle;
      const data: VaultData = { ...secrets, quorId: handle, nickname: name, createdAt: now() };
      const former = sameDid(getVaultHints()?.did, did) ? lastingExtras() : {};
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
      const dates = { passwordSetAt: setAt, datedBy: isNewPassword ? datedByNow() : undefined, quorIdSetAt };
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

    /** Another handle for the open account. */
    async changeQuorId(quorId: string): Promise<void> {
      const opened = current();
      if (!opened) throw new Error('The vault is locked');
      const handle = normalizeQuorId(quorId);
      const { nickname, quorId: former } = opened.data;
      const data = { ...opened.data, quorId: handle, nickname: nickname === former ? handle : nickname };
      const copy = await copyOf(data, opened.password);
      const lasting = lastingExtras();
      await storeVault(data, opened.password, { ...lasting, quorIdSetAt: laterThan(lasting.quorIdSetAt), copy });
      if (session === opened) session = { ...opened, data, seal: sealOfVault() };
      const { deriveDidFromSeedHex } = await import('./seedDerivation');
      port.registerQuorId(handle, deriveDidFromSeedHex(data.quorSeedHex), data.nickname);
      dispatchWindowEvent('halvex:vault:copy-made');
    },

    /** Chosen on another device. The caller makes a copy under the new handle. */
    takeHandle({ quorId, setAt }: ChosenHandle): void {
      const isOther = getVaultHints()?.quorId !== quorId;
      if (!changeVault({ quorIdHint: quorId, quorIdSetAt: setAt }) || !isOther) return;
      const opened = current();
      if (opened) session = { ...opened, data: { ...opened.data, quorId } };
      dispatchWindowEvent('halvex:handle:arrived', { quorId });
    },

    /** Another display name, which comes back with the account. */
    rename(nickname: string): void {
      changeVault({ nicknameHint: nickname });
      const opened = current();
      if (!opened) return;
      session = { ...opened, data: { ...opened.data, nickname } };
      renewSoon(session);
    },

    /** Fails with "Incorrect password", "No vault found on this device" or "Unsupported vault version". */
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

    /** Whether the phone keeps the password behind its biometrics. */
    hasBiometricBridge: biometrics.hasSealedMarker,
    saveBiometricBridge: biometrics.sealSecret,
    unlockWithBiometric: async (): Promise<VaultData> => unlockVault(await biometrics.unsealSecret()),

    /** The phrase, or the private key of an account without one. Opens the vault. */
    async revealMnemonic(password: string): Promise<string> {
      const { mnemonic, quorSeedHex } = await unlockVault(password);
      return mnemonic || quorSeedHex;
    },

    /**
     * Takes over the password that was set on another device. It has to open the account's copy at the gateway; otherwise this answers
     * why not. Then the vault is open, and people and chats are as before. `filedUnder` is the handle under which the gateway has that
     * copy. Without it the handle in the directory counts, and becomes the account's.
     */
    async takeOverPassword(typed: string, filedUnder?: string): Promise<NoCloudCopy | null> {
      const hints = getVaultHints();
      if (!hints) return 'none';
      const listed = filedUnder ? null : hints.did && (await port.findHandle(hints.did));
      const quorId = listed || hints.quorId;
      // A new handle may have arrived before the copy under it.
      const place = filedUnder ?? (await whereFiled({ ...hints, quorId })) ?? quorId;
      const { fetchCloudCopy } = await import('./cloudCopy');
      const copy = await fetchCloudCopy({ httpBase: resolveHttpBase(), fetch }, place, typed);
      if (typeof copy === 'string') return copy;
      const { readSecret } = await import('./readSecret');
      const keys = await readSecret(copy.mnemonic);
      // Another account may have come meanwhile, in another tab.
      if (!keys || !sameDid(getVaultHints()?.did, keys.did)) return 'invalid key';
      const { did, ...secrets } = keys;
      const nickname = hints.nickname === hints.quorId ? quorId : hints.nickname;
      const data: VaultData = { ...secrets, quorId, nickname, createdAt: now() };
      const lasting = lastingExtras();
      const quorIdSetAt = quorId === hints.quorId ? lasting.quorIdSetAt : undefined;
      const dates = { passwordSetAt: copy.passwordSetAt, datedBy: undefined, quorIdSetAt };
      await storeVault(data, typed, { ...lasting, did, isOwnPassword: true, ...dates });
      endFormerPins();
      await unlockVault(typed);
      return null;
    },

    /** Whether the password opens the vault on this device. Changes nothing. */
    opensWith: (typed: string): Promise<boolean> =>
      openVault(typed).then(
        () => true,
        () => false,
      ),

    /** The password that opens this device is the account's own from now on, on all devices. */
    async spreadPassword(typed: string): Promise<void> {
      const data = await openVault(typed);
      const setAt = laterThan(passwordSetAt());
      const copy = await copyOf(data, typed, { setAt, isOwn: true });
      if (!changeVault({ isOwnPassword: true, passwordSetAt: setAt, datedBy: datedByNow(), copy }))
        throw new ErrorForUser('common.storageFull');
      await unlockVault(typed);
    },

    /**
     * A new copy of the phrase for the gateway, with as many of these people as it has room for. False while the vault is locked.
     * The caller sends it.
     */
    makePhraseCopy: async (contacts?: readonly Contact[]): Promise<boolean> => {
      const opened = current();
      return opened !== null && renewCopy(opened, contacts);
    },

    /**
     * The account is about to leave this device: its people are sealed with its own key, and from here on all else is a remnant.
     * False when that could not be stored. Nothing may be cleared then.
     */
    async sealPeople(seedHex: string): Promise<boolean> {
      const people = await port.loadPeople();
      const isDue = !people || readLocal(PEOPLE_DUE_KEY) !== null;
      return changeVault({ sealed: await sealForSignIn({ people, isDue }, seedHex) });
    },

    /** Forgets the open account; the chats stay as they are. */
    lock: (): void => lock(),

    /** First of all that goes: a page that ends meanwhile goes on with it at its next start. */
    eraseVault(): void {
      lock();
      storeErased();
    },

    wipeVault(): void {
      lock();
      for (const key of [VAULT_KEY, 'halvex_vault_pin_bridge_v1', PEOPLE_DUE_KEY] as const) removeLocal(key);
      void biometrics.clearSecret();
    },

    /** 0 = never. */
    setAutoLockTimeout(ms: number): void {
      idleTimeoutMs = Math.max(0, ms);
      watchIdle();
    },
    getAutoLockTimeout: (): number => idleTimeoutMs,
    touchActivity,
  };
}

export type AccountVault = ReturnType<typeof createAccountVault>;
