import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { useCopy } from '../../ui';
import { isCameraAvailable } from '../../ui/scanner/camera';
import { isEncryptedPayload } from '../../vault/migrationLink';
import { isTooShort } from '../../vault/passwordBox';
import { isPairingUri } from '../isPairingUri';
import { MIN_TRANSFER_FILE_PASSWORD_LENGTH } from './openFile';
import { drawCode } from './passCard';
import { type Answer, createTransferActions, parseMigrationText, type ScannedPayload } from './transferActions';

const HIDE_RECOVERY_PHRASE_AFTER_MS = 60_000;
const COPIED_TO_CLIPBOARD_NOTICE_MS = 2_000;

/**
 * Why the user is asked for a password. `decrypt_qr` needs the password of a scanned QR code, and all others need the account's password.
 */
export type PasswordPrompt =
  { mode: 'reveal_privkey' | 'reveal_qr' | 'export_file' } | { mode: 'decrypt_qr'; rawQr: string };

const INITIAL_ACCOUNT_TRANSFER_FORM_STATE = {
  tab: 'transfer' as 'transfer' | 'advanced',
  /** The user has confirmed that nobody else sees the screen. */
  exportAck: false,
  exportedPrivkey: null as string | null,
  showPrivkeyPlain: false,
  showQrModal: false,
  qrDataUrl: null as string | null,
  /** How many friends are in the QR code (`carriedCount`), and how many did not fit. */
  carriedCount: 0,
  leftCount: 0,
  inputPrivkey: '',
  inputNickname: '',
  scanned: {} as Pick<ScannedPayload, 'quorId' | 'contacts'>,
  passwordPrompt: null as PasswordPrompt | null,
  passwordPromptInput: '',
  /** The error below the field for the password, such as "wrong password". */
  promptError: null as string | null,
  scanning: false,
  /** The password that the user chose for the QR code that is shown here. */
  codePassword: '',
  /** The password of the transfer file, and also the new password of an account that is imported by its key. */
  passphrase: '',
  /** The last password that the app generated for a transfer file. By it, the app tells generated passwords from typed ones. */
  madePassphrase: '',
  isPassphraseShown: false,
  ack: false,
  includeHistory: false,
  busy: false,
  notice: null as string | null,
  error: null as string | null,
};
type Fields = typeof INITIAL_ACCOUNT_TRANSFER_FORM_STATE;

const FORM_STATE_AFTER_HIDING_EXPORTED_RECOVERY_PHRASE = {
  exportedPrivkey: null,
  showPrivkeyPlain: false,
  qrDataUrl: null,
  showQrModal: false,
} as const;

const NO_PASSWORD_PROMPT = { passwordPrompt: null, passwordPromptInput: '', promptError: null } as const;

/** For each action that asks for a password: whether everything else that it needs is filled in and confirmed. */
const isReadyFor: Record<PasswordPrompt['mode'], (fields: Fields) => boolean> = {
  reveal_privkey: ({ exportAck }) => exportAck,
  reveal_qr: ({ exportAck, codePassword }) => exportAck && !isTooShort(codePassword),
  export_file: ({ ack, passphrase }) => ack && passphrase.length >= MIN_TRANSFER_FILE_PASSWORD_LENGTH,
  decrypt_qr: () => true,
};

/**
 * Hides the recovery phrase, or closes the question for a password, if the form no longer allows them. The user can change the form while a
 * password is asked for or checked: the recovery phrase could otherwise appear after the user has unchecked that nobody else sees the
 * screen, and a transfer file could be encrypted with an empty password.
 */
const withoutForbidden = (fields: Fields): Fields => ({
  ...fields,
  ...(!fields.exportAck && FORM_STATE_AFTER_HIDING_EXPORTED_RECOVERY_PHRASE),
  ...(fields.passwordPrompt && !isReadyFor[fields.passwordPrompt.mode](fields) && NO_PASSWORD_PROMPT),
});

/**
 * The state of the settings that move an account between devices, while these settings are open. `transferActions` does what their buttons
 * say.
 */
export function useAccountTransfer() {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const [actions] = useState(() => createTransferActions({ store, services }));
  const [fields, setFields] = useState(INITIAL_ACCOUNT_TRANSFER_FORM_STATE);
  const [privkeyCopied, copy] = useCopy(COPIED_TO_CLIPBOARD_NOTICE_MS);
  const change = (changed: Partial<Fields>) => setFields((old) => withoutForbidden({ ...old, ...changed }));
  const contactsCount = useApp((state) => state.contacts.filter((contact) => !contact.isAi).length);
  const userQuorId = useApp((state) => state.myQuorId || (state.myIdentity?.nickname ?? ''));
  const { exportAck, exportedPrivkey, inputPrivkey, codePassword, passphrase, passwordPrompt, passwordPromptInput } =
    fields;

  /** When the recovery phrase or key is hidden again. Also checked when the page becomes visible, because sleeping pages have no timers. */
  const hidesAt = useRef(0);
  const isShowing = exportedPrivkey !== null;
  const clearIfDue = useEffectEvent(() => {
    if (Date.now() >= hidesAt.current)
      change({ ...FORM_STATE_AFTER_HIDING_EXPORTED_RECOVERY_PHRASE, notice: t('account.privkeyAutoCleared') });
  });
  useEffect(() => {
    if (!isShowing) return;
    const timer = setInterval(() => clearIfDue(), 500);
    const look = () => clearIfDue();
    document.addEventListener('visibilitychange', look);
    return () => {
      clearInterval(timer);
      document.removeEventListener('visibilitychange', look);
    };
  }, [isShowing]);

  const showSecret = (secret: string): Partial<Fields> => {
    hidesAt.current = Date.now() + HIDE_RECOVERY_PHRASE_AFTER_MS;
    return { exportedPrivkey: secret };
  };

  /** Runs an action of the transfer settings. While one is running, others are ignored. */
  async function run(work: () => Promise<Partial<Fields>>) {
    if (fields.busy) return;
    change({ busy: true, error: null });
    const changed = await work().catch(
      (error): Partial<Fields> => ({ error: errorMessageFor(error, 'account.importFail') }),
    );
    change({ ...changed, busy: false });
  }
  const said = ({ notice, error }: Answer): Partial<Fields> => ({ ...(notice && { notice }), error: error ?? null });

  const askFor = (prompt: PasswordPrompt) => change({ ...NO_PASSWORD_PROMPT, error: null, passwordPrompt: prompt });

  const applyScannedPayload = (payload: ScannedPayload | null): Partial<Fields> => {
    if (!payload) {
      Haptics.warning();
      return { error: t('vault.scanInvalidPayload') };
    }
    Haptics.medium();
    const { mnemonic, key, nickname, quorId, contacts } = payload;
    const extra = contacts?.length ? t('account.migrateDetectedExtra', { count: contacts.length }) : '';
    return {
      error: null,
      inputPrivkey: mnemonic ?? key ?? '',
      inputNickname: nickname || fields.inputNickname,
      scanned: { quorId, contacts },
      notice: mnemonic ? t('account.migrateDetected', { extra }) : t('account.pastePrivkeyPlaceholder'),
    };
  };

  async function showCode(secret: string): Promise<Partial<Fields>> {
    const { link, carried, left } = await actions.makeCode(secret, codePassword);
    const code = { qrDataUrl: drawCode(link), carriedCount: carried, leftCount: left, showQrModal: true };
    Haptics.medium();
    return { ...NO_PASSWORD_PROMPT, ...showSecret(secret), ...code };
  }
  const writeFile = async (secret: string) => ({
    ...NO_PASSWORD_PROMPT,
    ...said(await actions.writeFile(passphrase, { secret, includeHistory: fields.includeHistory })),
  });

  /** What happens after the user has typed the account's password. The name of each entry says why the user was asked for it. */
  const withSecret = {
    reveal_privkey: async (secret: string) => ({ ...NO_PASSWORD_PROMPT, ...showSecret(secret) }),
    reveal_qr: showCode,
    export_file: writeFile,
  };

  return {
    ...fields,
    change,
    privkeyCopied,
    contactsCount,
    userQuorId,

    clearExportedKey: () => change(FORM_STATE_AFTER_HIDING_EXPORTED_RECOVERY_PHRASE),

    handleExportPrivkey: () => askFor({ mode: 'reveal_privkey' }),

    async handleCopyPrivkey() {
      if (exportedPrivkey && (await copy(exportedPrivkey)))
        hidesAt.current = Date.now() + HIDE_RECOVERY_PHRASE_AFTER_MS;
    },

    /** A text that says what the user has to do before the QR code can be shown. False if nothing is missing. */
    missingForQr: isTooShort(codePassword) ? t('account.qrPassphraseMin6') : !exportAck && t('account.ackFirst'),
    handleShowQr: () => askFor({ mode: 'reveal_qr' }),

    handleStartScan: () => change(isCameraAvailable() ? { scanning: true } : { error: t('account.noCamera') }),

    async handleScannerResult(text: string) {
      change({ scanning: false });
      // The user has scanned the code by which an old device moves the whole account directly.
      if (isPairingUri(text.trim())) openSheet(store, 'faceToFace', { scanned: text });
      else if (isEncryptedPayload(text)) askFor({ mode: 'decrypt_qr', rawQr: text });
      else change(applyScannedPayload(await parseMigrationText(text)));
    },

    cancelPasswordPrompt: () => change(NO_PASSWORD_PROMPT),

    submitPasswordPrompt() {
      if (!passwordPrompt) return;
      if (passwordPrompt.mode === 'decrypt_qr') {
        if (isTooShort(passwordPromptInput)) return change({ promptError: t('account.passphraseMin6') });
        return void run(async () => {
          const payload = await actions.openCode(passwordPrompt.rawQr, passwordPromptInput.trim());
          return payload
            ? { ...NO_PASSWORD_PROMPT, ...applyScannedPayload(payload) }
            : ({ promptError: t('account.badPassphrase') } as Partial<Fields>);
        });
      }
      Haptics.light();
      void run(async () => {
        const revealed = await actions.reveal(passwordPromptInput);
        return 'error' in revealed ? { promptError: revealed.error } : withSecret[passwordPrompt.mode](revealed.secret);
      });
    },

    handleImportPrivkeySubmit: () =>
      run(async () => {
        const { quorId, contacts } = fields.scanned;
        const scanned = { quorId, contacts, nickname: fields.inputNickname.trim() };
        return said(await actions.importSecret(inputPrivkey, scanned, passphrase));
      }),

    async handleGenerate() {
      Haptics.light();
      const made = await services.session?.crypto.generatePassphrase().catch(() => undefined);
      if (!made) return;
      const isNew = { passphrase: made, madePassphrase: made, isPassphraseShown: true, ack: false };
      change({ ...isNew, notice: t('account.generated') });
    },

    /** Asks for the password, because the file contains the recovery phrase and somebody else could hold the unlocked phone. */
    async handleExport() {
      if (services.accountVault.hasVault()) askFor({ mode: 'export_file' });
      else await run(() => writeFile(''));
    },

    handleImportFile: (file: File) => run(async () => said(await actions.readFile(file, passphrase))),
  };
}

export type AccountTransfer = ReturnType<typeof useAccountTransfer>;
