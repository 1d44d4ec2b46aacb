import { useEffect, useState } from 'react';
import { readClipboardText } from '../device/copyText';
import { Haptics } from '../device/haptics';
import { useServices, useStore } from '../foundation/app';
import { reloadOnce, withoutReloadOnError } from '../foundation/bootReloadGuard';
import { chooseFile } from '../foundation/chooseFile';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useT } from '../foundation/LocaleProvider';
import { openSheet } from '../foundation/sheets';
import { parsePayload } from '../vault/AccountMigration';
import type { GateResult } from '../vault/gateActions';
import { isEncryptedPayload } from '../vault/migrationLink';
import type { VaultData } from '../vault/vaultRecord';
import { isPairingUri } from './isPairingUri';
import { useQuorIdAvailability } from './useQuorIdAvailability';
import { useResolvedQuorId } from './useResolvedQuorId';

export type GateMode = 'unlock' | 'create_account' | 'create_pwd' | 'restore';

/** The state of all forms of the sign-in screen. They share it, so what was typed is kept when `mode` changes. */
type Fields = {
  mode: GateMode;
  password: string;
  confirmPassword: string;
  nickname: string;
  /** Makes the text in all password fields readable. */
  showPassword: boolean;
  error: string | null;
  /** The password did not open this device's vault. It may have been changed on another device. */
  isWrongPassword: boolean;
  notice: string | null;
  isLoading: boolean;
  quorIdInput: string;
  /** The typed recovery phrase, private key or link. Empty if the account is restored by handle and password. */
  restoreMnemonic: string;
  /** The transfer file that was saved on the old device. */
  file: File | null;
  /** The password of the old device's transfer file or pairing code, which the user chose there. Not the account's password. */
  transferPassword: string;
  /** Whether the part of the form is open where a recovery phrase is typed. */
  legacyOpen: boolean;
  manualRestoreQuorId: string;
  showScanner: boolean;
  smartPasted: boolean;
};

const SHOW_SUCCESS_ON_PASTE_BUTTON_FOR_MS = 3_000;

export type VaultGateState = ReturnType<typeof useVaultGate>;

/** The state and the actions of the sign-in screen. */
export function useVaultGate({ onSuccess }: { onSuccess(data: VaultData): void }) {
  const t = useT();
  const store = useStore();
  const { accountVault, gateActions, quorIdService } = useServices();
  const [hasVault, vaultHints] = [accountVault.hasVault(), accountVault.getVaultHints()];
  const [fields, setFields] = useState<Fields>({
    mode: hasVault ? 'unlock' : 'create_account',
    password: '',
    confirmPassword: '',
    // Fill in the nickname that this device knows from the last sign-in, unless it only repeats the handle.
    nickname: vaultHints && vaultHints.nickname !== vaultHints.quorId ? vaultHints.nickname : '',
    showPassword: false,
    error: null,
    isWrongPassword: false,
    notice: null,
    isLoading: false,
    quorIdInput: '',
    restoreMnemonic: '',
    file: null,
    transferPassword: '',
    legacyOpen: false,
    manualRestoreQuorId: '',
    showScanner: false,
    smartPasted: false,
  });
  const { mode, password, confirmPassword, nickname, quorIdInput, restoreMnemonic, isLoading, smartPasted } = fields;
  const change = (changed: Partial<Fields>) => setFields((old) => ({ ...old, ...changed }));

  const availability = useQuorIdAvailability(mode === 'create_account' || mode === 'create_pwd' ? quorIdInput : '');
  const resolution = useResolvedQuorId(mode === 'restore' ? restoreMnemonic : '', (quorId) => {
    change({ manualRestoreQuorId: quorId });
    Haptics.trigger('success');
  });

  useEffect(() => {
    if (!smartPasted) return;
    const timer = setTimeout(
      () => setFields((old) => ({ ...old, smartPasted: false })),
      SHOW_SUCCESS_ON_PASTE_BUTTON_FOR_MS,
    );
    return () => clearTimeout(timer);
  }, [smartPasted]);

  function refuse(error: string) {
    change({ error });
    Haptics.warning();
  }

  async function enter(act: () => Promise<GateResult>) {
    if (isLoading) return;
    change({ isLoading: true, error: null, isWrongPassword: false });
    const isAgain = fields.error === t('gate.notLoaded');
    // `act` opens, creates or restores an account. It fails if it needs a script that was not loaded before the network was lost.
    const result = await withoutReloadOnError(act).catch((error): GateResult => {
      // Loading a script has failed for the second time, so reload the page: Firefox does not retry a failed script, and an update deletes the
      // old scripts.
      if (isAgain) void reloadOnce('trying again');
      return { error: errorMessageFor(error, 'gate.notLoaded'), haptic: 'warning' };
    });
    if ('data' in result) {
      Haptics.trigger('success');
      onSuccess(result.data);
      return;
    }
    change({ isLoading: false, error: result.error, isWrongPassword: result.isWrongPassword === true });
    if (result.haptic) Haptics.warning();
  }

  /** Fills the form with the link, recovery phrase or key that the user has scanned or pasted. */
  async function takeAccount(text: string, taken: Partial<Fields>, refusal: string) {
    if (isPairingUri(text.trim())) return openSheet(store, 'faceToFace', { scanned: text });
    const isPass = isEncryptedPayload(text);
    const { mnemonic, legacyKeyHex } = (await parsePayload(text)) ?? {};
    if (!isPass && !mnemonic && !legacyKeyHex) return refuse(refusal);
    change({
      mode: 'restore',
      restoreMnemonic: text.trim(),
      legacyOpen: !isPass,
      transferPassword: '',
      ...taken,
      ...(isPass && { notice: t('gate.passScanned') }),
    });
    Haptics.trigger('success');
  }

  return {
    ...fields,
    ...availability,
    ...resolution,
    hasVault,
    vaultHints,
    change,

    switchTo: (next: GateMode) => change({ mode: next, error: null, notice: null }),
    switchToCreate: () => change({ mode: 'create_account', quorIdInput: '', error: null, notice: null }),
    /**
     * If the user has forgotten the password, opens the form for the recovery phrase, because nothing else opens the account without the
     * password.
     */
    handleForgotPassword: () =>
      change({
        mode: 'restore',
        legacyOpen: true,
        manualRestoreQuorId: vaultHints?.quorId ?? '',
        password: '',
        confirmPassword: '',
        error: null,
      }),

    openScanner: () => change({ showScanner: true, error: null, notice: null }),
    handleScanPayload(text: string) {
      change({ showScanner: false });
      void takeAccount(text, { notice: t('vault.scanSuccessToast') }, t('vault.scanInvalidPayload'));
    },
    async handleSmartPaste() {
      change({ error: null });
      const text = await readClipboardText();
      if (text === null) return refuse(t('vault.pasteRefused'));
      await takeAccount(text, { smartPasted: true, notice: t('vault.pasteSuccess') }, t('vault.pasteFailed'));
    },

    handleUnlock: () => enter(() => gateActions.unlock(password)),
    handleUnlockByGateway: () => enter(() => gateActions.unlockByGateway(password)),
    handleBiometricUnlock: () => enter(gateActions.unlockWithBiometric),

    handleAccountStep() {
      if (!availability.quorIdAvailable) return refuse(availability.quorIdError ?? t('vault.quorIdInvalid'));
      Haptics.light();
      change({
        mode: 'create_pwd',
        nickname: nickname.trim() ? nickname : quorIdService.normalize(quorIdInput),
        error: null,
      });
    },

    handleCompleteCreate: () =>
      enter(() => gateActions.createAccount({ quorId: quorIdInput, nickname, password, confirmPassword })),

    async handleChooseFile() {
      const file = await chooseFile('application/json,.json');
      if (file) change({ file, transferPassword: '', restoreMnemonic: '', error: null, notice: null });
    },
    handleRestoreFile: () =>
      enter(() =>
        gateActions.restoreWhole(password, async () => {
          const { openAtGate } = await import('./transfer/openAtGate');
          return openAtGate(fields.file!, fields.transferPassword);
        }),
      ),
    handleRestore: () =>
      enter(() =>
        gateActions.restore({
          text: restoreMnemonic,
          pairingPassword: fields.transferPassword,
          quorId: resolution.resolvedQuorId ?? fields.manualRestoreQuorId,
          // The nickname of the restored account. Do not use `fields.nickname` here, because it may belong to another account.
          nickname: resolution.resolvedNickname,
          password,
          confirmPassword,
        }),
      ),
  };
}
