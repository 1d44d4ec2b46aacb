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
import { drawCode } from './passCard';
import { type Answer, createTransferActions, parseMigrationText, type ScannedPayload } from './transferActions';

const SECRET_SHOWN_MS = 60_000;
const COPIED_MS = 2_000;

/** Asked for within the panel. All but the last one ask for the vault's password. */
export type PasswordPrompt =
  { mode: 'reveal_privkey' | 'reveal_qr' | 'export_file' } | { mode: 'decrypt_qr'; rawQr: string };

const INITIAL = {
  tab: 'transfer' as 'transfer' | 'advanced',
  /** The user has looked around: nobody else sees the screen. */
  exportAck: false,
  exportedPrivkey: null as string | null,
  showPrivkeyPlain: false,
  showQrModal: false,
  qrDataUrl: null as string | null,
  /** How many friends are in the code, and for how many it has no room. */
  carriedCount: 0,
  leftCount: 0,
  inputPrivkey: '',
  inputNickname: '',
  scanned: {} as Pick<ScannedPayload, 'quorId' | 'contacts'>,
  passwordPrompt: null as PasswordPrompt | null,
  passwordPromptInput: '',
  /** Why what was typed there is no good. */
  promptError: null as string | null,
  scanning: false,
  /** Of the code that is shown here. */
  codePassword: '',
  /** One field for two uses: the file's password, and that of the vault for an account that comes in. */
  passphrase: '',
  /** The last one that was made here. */
  madePassphrase: '',
  isPassphraseShown: false,
  ack: false,
  includeHistory: false,
  busy: false,
  notice: null as string | null,
  error: null as string | null,
};
type Fields = typeof INITIAL;

const HIDDEN = { exportedPrivkey: null, showPrivkeyPlain: false, qrDataUrl: null, showQrModal: false } as const;

/** Everything that the account transfer holds while it is open. What it does stands in `transferActions`. */
export function useAccountTransfer() {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const [actions] = useState(() => createTransferActions({ store, services }));
  const [fields, setFields] = useState(INITIAL);
  const [privkeyCopied, copy] = useCopy(COPIED_MS);
  const change = (changed: Partial<Fields>) => setFields((old) => ({ ...old, ...changed }));
  const contactsCount = useApp((state) => state.contacts.filter((contact) => !contact.isAi).length);
  const userQuorId = useApp((state) => state.myQuorId || (state.myIdentity?.nickname ?? ''));
  const { exportAck, exportedPrivkey, inputPrivkey, codePassword, passphrase, passwordPrompt, passwordPromptInput } =
    fields;

  /** When the secret goes. A page that sleeps has no timers, so the time counts when it is seen again. */
  const hidesAt = useRef(0);
  const isShowing = exportedPrivkey !== null;
  const clearIfDue = useEffectEvent(() => {
    if (Date.now() >= hidesAt.current) change({ ...HIDDEN, notice: t('account.privkeyAutoCleared') });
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
    hidesAt.current = Date.now() + SECRET_SHOWN_MS;
    return { exportedPrivkey: secret };
  };

  /** Nothing else begins meanwhile. */
  async function run(work: () => Promise<Partial<Fields>>) {
    if (fields.busy) return;
    change({ busy: true, error: null });
    const changed = await work().catch(
      (error): Partial<Fields> => ({ error: errorMessageFor(error, 'account.importFail') }),
    );
    change({ ...changed, busy: false });
  }
  const said = ({ notice, error }: Answer): Partial<Fields> => ({ ...(notice && { notice }), error: error ?? null });

  const answered = { passwordPrompt: null, passwordPromptInput: '', promptError: null } as const;
  const askFor = (prompt: PasswordPrompt) => change({ ...answered, error: null, passwordPrompt: prompt });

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
    return { ...answered, ...showSecret(secret), ...code };
  }
  const writeFile = async (secret: string) => ({
    ...answered,
    ...said(await actions.writeFile(passphrase, { secret, includeHistory: fields.includeHistory })),
  });

  /** What the vault's password was asked for. */
  const withSecret = {
    reveal_privkey: async (secret: string) => ({ ...answered, ...showSecret(secret) }),
    reveal_qr: showCode,
    export_file: writeFile,
  };

  return {
    ...fields,
    change,
    privkeyCopied,
    contactsCount,
    userQuorId,

    clearExportedKey: () => change(HIDDEN),

    handleExportPrivkey() {
      if (exportAck) askFor({ mode: 'reveal_privkey' });
    },

    async handleCopyPrivkey() {
      if (exportedPrivkey && (await copy(exportedPrivkey))) hidesAt.current = Date.now() + SECRET_SHOWN_MS;
    },

    /** What has to be done before the code can be shown. */
    missingForQr: isTooShort(codePassword) ? t('account.qrPassphraseMin6') : !exportAck && t('account.ackFirst'),
    handleShowQr: () => askFor({ mode: 'reveal_qr' }),

    handleStartScan: () => change(isCameraAvailable() ? { scanning: true } : { error: t('account.noCamera') }),

    async handleScannerResult(text: string) {
      change({ scanning: false });
      // The one that the old phone shows for everything at once.
      if (isPairingUri(text.trim())) openSheet(store, 'faceToFace', { scanned: text });
      else if (isEncryptedPayload(text)) askFor({ mode: 'decrypt_qr', rawQr: text });
      else change(applyScannedPayload(await parseMigrationText(text)));
    },

    cancelPasswordPrompt: () => change(answered),

    submitPasswordPrompt() {
      if (!passwordPrompt) return;
      if (passwordPrompt.mode === 'decrypt_qr') {
        if (isTooShort(passwordPromptInput)) return change({ promptError: t('account.passphraseMin6') });
        return void run(async () => {
          const payload = await actions.openCode(passwordPrompt.rawQr, passwordPromptInput.trim());
          return payload
            ? { ...answered, ...applyScannedPayload(payload) }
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

    /** The words go along, so whoever holds a phone that is merely unlocked has to know the password. */
    async handleExport() {
      if (services.accountVault.hasVault()) askFor({ mode: 'export_file' });
      else await run(() => writeFile(''));
    },

    handleImportFile: (file: File) => run(async () => said(await actions.readFile(file, passphrase))),
  };
}

export type AccountTransfer = ReturnType<typeof useAccountTransfer>;
