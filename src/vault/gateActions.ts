/**
 * The actions of the sign-in screen: unlock the account on this device, create one, or restore one. Each action either opens the vault or
 * returns an error text for the user. Input is checked before anything on the device changes.
 */
import { cryptoWorkerScript } from '../crypto/CryptoWorkerClient';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { normalizeQuorId, readHandle } from '../foundation/handle';
import { resolveHttpBase } from '../foundation/origin';
import type { Did } from '../foundation/records';
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import { parsePayload } from './AccountMigration';
import type { AccountVault } from './AccountVault';
import type { AccountPort } from './accountPort';
import { markAppUnlocked } from './appLock';
import type { NoCloudCopy } from './cloudCopy';
import type { ArrivingAccount, InstallAccount } from './installAccount';
import { decryptMigrationPayload, isEncryptedPayload, type ParsedMigration } from './migrationLink';
import { type VaultData, VaultError, type VaultFailure } from './vaultRecord';

export type GateRefusal = {
  error: string | null;
  haptic: 'warning' | null;
  /**
   * True if the password does not open the vault on this device. The user may have set a new one on another device, so the password can
   * then be checked at the gateway.
   */
  isWrongPassword?: boolean;
};
export type GateResult = { data: VaultData } | GateRefusal;

type Passwords = { password: string; confirmPassword: string };
export type NewAccount = Passwords & { quorId: string; nickname: string };
export type RestoreInput = Passwords & {
  /** The password that decrypts the link which the other device shows. It is not the account's password. */
  pairingPassword?: string;
  /**
   * What the user has entered: a recovery phrase, a private key or an account link. Empty to restore the account by handle and password.
   */
  text: string;
  /** The handle that the directory has for this account. If it has none, the handle that the user typed. */
  quorId: string;
  nickname: string;
};

const VAULT_ERROR_TEXTS: Readonly<Record<VaultFailure, TextKey>> = {
  'Incorrect password': 'gate.wrongPassword',
  'No vault found on this device': 'gate.noVault',
  'Unsupported vault version': 'gate.vaultVersion',
};
export const CLOUD_ERROR_TEXTS: Readonly<Record<NoCloudCopy, TextKey>> = {
  none: 'gate.cloudNotFound',
  'wrong password': 'gate.cloudWrongPassword',
  'too many tries': 'gate.cloudTooManyTries',
  unreachable: 'gate.cloudUnreachable',
  invalid: 'gate.cloudDataInvalid',
  'invalid key': 'gate.cloudKeyInvalid',
};

const refuse = (key: TextKey, haptic: GateRefusal['haptic'] = 'warning'): GateRefusal => ({
  error: translate(key),
  haptic,
});
const isTooShort = (password: string) => password.trim().length < 6;

/**
 * The scripts that are needed to create or restore an account. They are loaded early, because the device may be offline
 * when the user presses the button.
 */
export const accountScripts = {
  preload: () => Promise.all([import('./readSecret'), import('./cloudCopy'), cryptoWorkerScript.preload()]),
};

export type GateActionsDeps = {
  accountVault: Pick<
    AccountVault,
    'unlockWithPinOrPassword' | 'unlockWithBiometric' | 'hasBiometricBridge' | 'getUnlockedData' | 'takeOverPassword'
  >;
  installAccount: InstallAccount;
  port: Pick<AccountPort, 'findHandle'>;
  /** Asks the directory whether this person may use the handle. */
  checkAvailability(quorId: string, did: Did): Promise<{ available: boolean; reason: string }>;
};

export function createGateActions({ accountVault, installAccount, port, checkAvailability }: GateActionsDeps) {
  const enter = (data: VaultData): GateResult => {
    markAppUnlocked();
    return { data };
  };

  async function install(account: ArrivingAccount, failed: TextKey): Promise<GateResult> {
    try {
      if (!(await installAccount(account))) return { error: null, haptic: null };
      const data = accountVault.getUnlockedData();
      return data ? enter(data) : refuse(failed);
    } catch (error) {
      return { error: errorMessageFor(error, failed), haptic: 'warning' };
    }
  }

  const checkPasswords = ({ password, confirmPassword }: Passwords): GateRefusal | null => {
    if (isTooShort(password)) return refuse('vault.pwdTooShort', null);
    return password === confirmPassword ? null : refuse('vault.pwdMismatch', null);
  };

  async function restoreFromPass(input: RestoreInput): Promise<GateResult> {
    const { text, pairingPassword = '', password, quorId, nickname } = input;
    if (isTooShort(password)) return refuse('vault.pwdTooShort');
    const pass: ParsedMigration = await decryptMigrationPayload(text, pairingPassword).catch(() => ({}));
    const secret = pass.mnemonic ?? pass.legacyKeyHex ?? '';
    const { readSecret } = await import('./readSecret');
    if (!(await readSecret(secret))) return refuse('gate.passWrongPassword');
    const { contacts } = pass;
    const account = { secret, password, contacts, quorId: pass.quorId ?? quorId, nickname: pass.nickname ?? nickname };
    return install(account, 'vault.restoreFailed');
  }

  async function restoreFromCloud({ password, quorId }: RestoreInput): Promise<GateResult> {
    if (!readHandle(quorId)) return refuse('vault.quorIdInvalid');
    if (isTooShort(password)) return refuse('vault.pwdTooShort');
    const { fetchCloudCopy } = await import('./cloudCopy');
    const copy = await fetchCloudCopy({ httpBase: resolveHttpBase() }, quorId, password);
    if (typeof copy === 'string') return refuse(CLOUD_ERROR_TEXTS[copy]);
    const { mnemonic: secret, nickname, contacts, passwordSetAt } = copy;
    const account = { secret, quorId, nickname, contacts, password, isKnownPassword: true, passwordSetAt };
    return install(account, 'vault.restoreFailed');
  }

  async function restoreFromSecret(input: RestoreInput): Promise<GateResult> {
    const { mnemonic, legacyKeyHex, ...link } = (await parsePayload(input.text)) ?? {};
    const secret = mnemonic ?? legacyKeyHex ?? '';
    const { readSecret } = await import('./readSecret');
    const keys = await readSecret(secret);
    if (!keys) return refuse('vault.restoreInvalidMnemonic');
    const quorId = normalizeQuorId(input.quorId) || link.quorId;
    if (!quorId) return refuse('vault.quorIdInvalid', null);
    const refusal = checkPasswords(input);
    if (refusal) return refusal;
    const { available, reason } = await checkAvailability(quorId, keys.did);
    if (!available && reason !== 'self')
      return refuse(reason === 'invalid' ? 'vault.quorIdInvalid' : 'vault.quorIdTaken');
    const nickname = input.nickname.trim() || link.nickname;
    const { password } = input;
    // With `isNewHandle`, this handle counts as the latest, so the user's other devices take it over. It is also set if the user returns to
    // a handle that they had before.
    const isNewHandle = reason === 'available' || ![quorId, null].includes(await port.findHandle(keys.did));
    const { contacts } = link;
    const account = { secret, quorId, isNewHandle, nickname, password, isNewPassword: true, contacts };
    return install(account, 'vault.restoreFailed');
  }

  return {
    async unlock(password: string): Promise<GateResult> {
      if (!password.trim()) return refuse('vault.passwordPlaceholder', null);
      try {
        return enter(await accountVault.unlockWithPinOrPassword(password));
      } catch (error) {
        if (error instanceof VaultError) {
          const refusal = refuse(VAULT_ERROR_TEXTS[error.message]);
          return error.message === 'Incorrect password' ? { ...refusal, isWrongPassword: true } : refusal;
        }
        return { error: errorMessageFor(error, 'gate.notLoaded'), haptic: 'warning' };
      }
    },

    /** Unlocks the vault with a password that the user has set on another device in the meantime. */
    async unlockByGateway(password: string): Promise<GateResult> {
      if (isTooShort(password)) return { ...refuse('vault.pwdTooShort', null), isWrongPassword: true };
      try {
        const refusal = await accountVault.takeOverPassword(password);
        if (refusal) return { ...refuse(CLOUD_ERROR_TEXTS[refusal]), isWrongPassword: true };
        const data = accountVault.getUnlockedData();
        return data ? enter(data) : refuse('vault.restoreFailed');
      } catch (error) {
        return { error: errorMessageFor(error, 'vault.restoreFailed'), haptic: 'warning' };
      }
    },

    /**
     * Unlocks the vault by fingerprint or face. Shows no error if this fails, because the user can type the password on the same screen.
     */
    async unlockWithBiometric(): Promise<GateResult> {
      try {
        if (accountVault.hasBiometricBridge()) return enter(await accountVault.unlockWithBiometric());
      } catch (error) {
        console.warn('Biometric unlock failed or cancelled:', error);
      }
      return { error: null, haptic: null };
    },

    /** Creates an account with a new recovery phrase, which the user can look up later. */
    async createAccount({ quorId, nickname, ...passwords }: NewAccount): Promise<GateResult> {
      if (!readHandle(quorId)) return refuse('vault.quorIdInvalid', null);
      const refusal = checkPasswords(passwords);
      if (refusal) return refusal;
      const { generate12Words } = await import('./seedDerivation');
      const account = { secret: generate12Words(), quorId, nickname, password: passwords.password, isNew: true };
      return install(account, 'vault.createFailed');
    },

    /** Restores the account, its chats and settings from a file that the old device made. `open` reads the file. */
    async restoreWhole(password: string, open: () => Promise<ArrivingAccount>): Promise<GateResult> {
      if (isTooShort(password)) return refuse('vault.pwdTooShort');
      const account = { ...(await open()), password, mayLackChats: true };
      return install(account, 'vault.restoreFailed');
    },

    async restore(input: RestoreInput): Promise<GateResult> {
      const way = isEncryptedPayload(input.text)
        ? restoreFromPass
        : input.text.trim()
          ? restoreFromSecret
          : restoreFromCloud;
      return way(input);
    },
  };
}

export type GateActions = ReturnType<typeof createGateActions>;
