/**
 * The account on this device: recovery phrase and identity seed, encrypted under the user's password, and open in memory
 * while the vault is unlocked. Every page load starts locked.
 */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { removeSession } from '../device/sessionStore';
import { StorageQuota } from '../device/storageQuota';
import { authHeadersForDid } from '../foundation/daemonTokens';
import { normalizeQuorId } from '../foundation/did';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { resolveHttpBase } from '../foundation/origin';
import type { Contact, Did } from '../foundation/records';
import { dispatchWindowEvent, onWindowEvent } from '../foundation/windowEvents';
import { BiometricKeystoreBridge } from './BiometricKeystoreBridge';
import { type CarriedContact, carryContacts } from './migrationLink';
import { PaymentPin } from './paymentPin';
import { readPinBridge, writePinBridge } from './pinBridge';
import { isSixDigits } from './storedPins';
import {
  forgetKeptContacts,
  getVaultHints,
  hasVault,
  isSignedOut,
  keepContacts,
  openVault,
  readKeptContacts,
  renameVault,
  storeVault,
  VAULT_KEY,
  type VaultData,
} from './vaultRecord';

const DEFAULT_IDLE_TIMEOUT_MS = 900_000;
const UPLOAD_DELAY_MS = 1_500;
/** The contacts of the gateway's copy are still to be fetched: uploading before that would lose them. */
const CONTACTS_DUE_KEY: LocalKey = 'halvex_vault_contacts_due_v1';
/** Older versions kept the open vault here. */
const OLD_KEYS: readonly LocalKey[] = [
  'halvex_device_secret_seed_v1',
  'halvex_vault_bio_bridge_v1',
  'halvex_persistent_session_v2',
  'quor_vault_persistent_session_v1',
];

/** What the vault needs of the directory, the profile and the contact list. */
export type AccountPort = {
  registerQuorId(quorId: string, did: Did, nickname: string): unknown;
  /** Keeps what else the stored profile says. */
  saveProfile(profile: { nickname: string }): unknown;
  /** Null when none is stored, as after signing out: that is not an empty list. */
  loadContacts(): Promise<readonly Contact[] | null>;
  /** Adds them to the stored list, even none to none, and to what a running session shows. Conversations stay. */
  restoreContacts(contacts: readonly CarriedContact[]): Promise<unknown>;
};

type Deps = {
  port: AccountPort;
  fetch?: typeof fetchWithTimeout;
  now?(): number;
  biometrics?: BiometricKeystoreBridge;
};
type Session = { readonly data: Readonly<VaultData>; readonly password: string };

export function createAccountVault({
  port,
  fetch,
  now = () => Date.now(),
  biometrics = BiometricKeystoreBridge,
}: Deps) {
  let session: Session | null = null;
  let idleTimeoutMs = DEFAULT_IDLE_TIMEOUT_MS;
  let lastActiveAt = 0;
  let idleTimer: ReturnType<typeof setTimeout> | undefined;
  let uploadTimer: ReturnType<typeof setTimeout> | undefined;
  let stopListening: (() => void)[] = [];
  /** The gateway has the newest copy, sent by somebody who proved whose it is. */
  let isCopyProven = false;
  let uploads: Promise<boolean> = Promise.resolve(true);

  const gateway = () => ({ httpBase: resolveHttpBase(), fetch });

  function close(): void {
    session = null;
    clearTimeout(idleTimer);
    clearTimeout(uploadTimer);
    for (const stop of stopListening) stop();
    stopListening = [];
    for (const key of OLD_KEYS) removeLocal(key);
    removeSession('halvex_unlocked_session_v2');
  }

  function lock(isAutoLock = false): void {
    const wasOpen = session !== null;
    close();
    if (wasOpen) dispatchWindowEvent('halvex:vault:zeroized', { isAutoLock, timestamp: now() });
  }

  /** The timer may come late, as after a night in a closed laptop: every question looks at the clock. */
  function current(): Session | null {
    if (session && idleTimeoutMs && now() - lastActiveAt >= idleTimeoutMs) lock(true);
    return session;
  }

  function watchIdle(): void {
    clearTimeout(idleTimer);
    if (current() && idleTimeoutMs) idleTimer = setTimeout(watchIdle, lastActiveAt + idleTimeoutMs - now());
  }

  /** Runs at every key and pointer event, so it only notes the time: the timer looks again by itself. */
  function touchActivity(): void {
    if (current()) lastActiveAt = now();
  }

  function open(data: VaultData, password: string): Session {
    close();
    const opened = { data, password: password.trim() };
    session = opened;
    isCopyProven = false;
    lastActiveAt = now();
    watchIdle();
    for (const event of ['pointerdown', 'keydown'] as const) {
      globalThis.addEventListener?.(event, touchActivity, { passive: true });
      stopListening.push(() => globalThis.removeEventListener?.(event, touchActivity));
    }
    stopListening.push(
      onWindowEvent('halvex:contacts:saved', () => {
        clearTimeout(uploadTimer);
        uploadTimer = setTimeout(syncCloudVault, UPLOAD_DELAY_MS);
      }),
      // The first upload of a new account comes before its first login, and may have been refused for it.
      onWindowEvent('halvex:daemon-token:saved', () => void (isCopyProven || syncCloudVault())),
    );
    return opened;
  }

  /** A password of 6 digits is this device's PIN as well. */
  async function adoptPin(password: string): Promise<void> {
    if (!isSixDigits(password)) return;
    // Refused while there is a payment PIN already.
    await Promise.allSettled([writePinBridge(password, password), PaymentPin.setPaymentPin(password)]);
  }

  /** False when the gateway's copy may hold contacts that this device lacks. */
  async function fetchDueContacts(opened: Session): Promise<boolean> {
    if (!readLocal(CONTACTS_DUE_KEY)) return true;
    const { fetchCloudCopy } = await import('./cloudCopy');
    const copy = await fetchCloudCopy(gateway(), opened.data.quorId, opened.password);
    if (copy === 'unreachable' || copy === 'too many tries' || session !== opened) return false;
    const isOwn = typeof copy === 'object' && copy.mnemonic === opened.data.mnemonic;
    await port.restoreContacts((isOwn && copy.contacts) || []);
    removeLocal(CONTACTS_DUE_KEY);
    return true;
  }

  /** Signing out clears the contact list; the first unlock brings it back. */
  async function bringBackContacts(opened: Session): Promise<void> {
    if (await port.loadContacts()) return forgetKeptContacts();
    const kept = await readKeptContacts(opened.data.quorSeedHex);
    if (kept || !opened.data.mnemonic) {
      await port.restoreContacts(kept ?? []);
      forgetKeptContacts();
    } else {
      writeLocal(CONTACTS_DUE_KEY, '1');
      await fetchDueContacts(opened);
    }
  }

  async function upload(opened: Session): Promise<boolean> {
    const { data, password } = opened;
    try {
      if (!(await fetchDueContacts(opened))) return false;
      const contacts = await port.loadContacts();
      // Somebody signed out meanwhile, here or in another tab: the copy keeps its friends.
      if (!contacts || session !== opened) return false;
      const { uploadCloudCopy } = await import('./cloudCopy');
      const { deriveDidFromSeedHex } = await import('./seedDerivation');
      const headers = authHeadersForDid(deriveDidFromSeedHex(data.quorSeedHex));
      const isTaken = await uploadCloudCopy(gateway(), data, contacts, password, headers);
      isCopyProven = isTaken && 'Authorization' in headers;
      return isTaken;
    } catch {
      return false;
    }
  }

  /**
   * Uploads the account's copy, one at a time, so that the newest stands. False when there is none to send or the gateway did
   * not take it; the next occasion tries again.
   */
  function syncCloudVault(): Promise<boolean> {
    const opened = current();
    if (!opened?.data.mnemonic) return Promise.resolve(false);
    uploads = uploads.then(() => upload(opened));
    return uploads;
  }

  async function unlockVault(password: string): Promise<VaultData> {
    const opened = open(await openVault(password), password);
    await Promise.all([adoptPin(opened.password), bringBackContacts(opened).catch(() => {})]);
    void syncCloudVault();
    return { ...opened.data };
  }

  /** A copy, or null while locked. Counts as activity. */
  function getUnlockedData(): VaultData | null {
    touchActivity();
    return session && { ...session.data };
  }

  // Every page load starts locked, whatever an older version left open.
  close();

  return {
    hasVault,
    isSignedOut,
    getVaultHints,
    isUnlocked: (): boolean => current() !== null && hasVault(),
    getUnlockedData,
    getSessionData: getUnlockedData,

    /**
     * Replaces the stored account and opens it. `secret` is the phrase, or the private key of an account without one. This is
     * one step of `installAccount`, through which every account arrives.
     */
    async createAndLockVault(secret: string, quorId: string, nickname: string, password: string): Promise<VaultData> {
      if (password.trim().length < 6) throw new Error('Password must be at least 6 characters');
      const { readSecret } = await import('./readSecret');
      const keys = await readSecret(secret);
      if (!keys) throw new Error('No valid mnemonic or private key found');
      const { did, ...secrets } = keys;
      const handle = normalizeQuorId(quorId);
      const name = nickname.trim() || handle;
      const data: VaultData = { ...secrets, quorId: handle, nickname: name, createdAt: now() };
      await storeVault(data, password);
      // It holds the former password, which people use elsewhere too.
      removeLocal('halvex_vault_pin_bridge_v1');
      const opened = open(data, password);
      port.registerQuorId(handle, did, name);
      port.saveProfile({ nickname: name });
      void StorageQuota.requestPersistence();
      await adoptPin(opened.password);
      return { ...data };
    },

    /** Another handle for the open account. */
    async changeQuorId(quorId: string): Promise<void> {
      const opened = current();
      if (!opened) throw new Error('The vault is locked');
      const handle = normalizeQuorId(quorId);
      const { nickname, quorId: former } = opened.data;
      const data = { ...opened.data, quorId: handle, nickname: nickname === former ? handle : nickname };
      await storeVault(data, opened.password);
      if (session === opened) session = { data, password: opened.password };
      const { deriveDidFromSeedHex } = await import('./seedDerivation');
      port.registerQuorId(handle, deriveDidFromSeedHex(data.quorSeedHex), data.nickname);
      await syncCloudVault();
    },

    /** Another display name, which comes back with the account. */
    rename(nickname: string): void {
      renameVault(nickname);
      if (!session) return;
      session = { ...session, data: { ...session.data, nickname } };
      void syncCloudVault();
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
     * Signing out clears the contact list. The gateway's copy is only as new as the last time the vault was open, so the list
     * stays in the vault, sealed with the account's own key.
     */
    async keepContacts(seedHex: string): Promise<void> {
      const contacts = await port.loadContacts();
      if (contacts && !readLocal(CONTACTS_DUE_KEY)) await keepContacts(carryContacts(contacts), seedHex);
    },

    /** Forgets the open account; the chats stay as they are. */
    lock: (): void => lock(),

    wipeVault(): void {
      lock();
      for (const key of [VAULT_KEY, 'halvex_vault_pin_bridge_v1', CONTACTS_DUE_KEY] as const) removeLocal(key);
      void biometrics.clearSecret();
    },

    /** 0 = never. */
    setAutoLockTimeout(ms: number): void {
      idleTimeoutMs = Math.max(0, ms);
      watchIdle();
    },
    getAutoLockTimeout: (): number => idleTimeoutMs,
    touchActivity,
    syncCloudVault,
  };
}

export type AccountVault = ReturnType<typeof createAccountVault>;
