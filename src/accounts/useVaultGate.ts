import { useEffect, useState } from 'react';
import { readClipboardText } from '../device/copyText';
import { Haptics } from '../device/haptics';
import { useServices, useStore } from '../foundation/app';
import { keepPage, reloadOnce } from '../foundation/bootReloadGuard';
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

/** What is typed stays when the mode changes. */
type Fields = {
  mode: GateMode;
  password: string;
  confirmPassword: string;
  nickname: string;
  /** In every password field at once. */
  showPassword: boolean;
  error: string | null;
  /** The vault stays shut for a password that another device may have set. */
  isWrongPassword: boolean;
  notice: string | null;
  isLoading: boolean;
  quorIdInput: string;
  /** A phrase, a private key or a link. Empty to restore by handle and password. */
  restoreMnemonic: string;
  /** What the old device has saved. */
  file: File | null;
  /** Chosen on the old device. It opens that file, or the code which the device shows, and nothing else. */
  transferPassword: string;
  /** The part of the form where the phrase is typed. */
  legacyOpen: boolean;
  manualRestoreQuorId: string;
  showScanner: boolean;
  smartPasted: boolean;
};

const PASTED_MS = 3_000;

export type VaultGateState = ReturnType<typeof useVaultGate>;

/** The state of the door into the app: which form shows, what was typed, and what comes of it. */
export function useVaultGate({ onSuccess }: { onSuccess(data: VaultData): void }) {
  const t = useT();
  const store = useStore();
  const { accountVault, gateActions, quorIdService } = useServices();
  const [hasVault, vaultHints] = [accountVault.hasVault(), accountVault.getVaultHints()];
  const [fields, setFields] = useState<Fields>({
    mode: hasVault ? 'unlock' : 'create_account',
    password: '',
    confirmPassword: '',
    // A name that only repeats the old account's handle is none.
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
    const timer = setTimeout(() => setFields((old) => ({ ...old, smartPasted: false })), PASTED_MS);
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
    // Its scripts are fetched ahead, unless the network went first.
    const result = await keepPage(act).catch((error): GateResult => {
      // Firefox remembers what did not arrive, and an update takes it away: then only a reload helps.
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

  /** What another device shows or copies: a link, a phrase or a key. */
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
    /** Only the phrase opens the account without its password. */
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
          // The one typed or found for another account is not this one's.
          nickname: resolution.resolvedNickname,
          password,
          confirmPassword,
        }),
      ),
  };
}
