/*
 * Draws the forms that restore an account on this device. A chosen file leads to `FileForm`,
 * anything else to `TypedForm`, which covers the pairing code, the recovery phrase and signing in
 * by handle. Which of these applies is not stored: the parts ask `restoreMethodOf` at each render,
 * so they agree with each other. Everything typed lives in `gate`, and submitting calls its
 * `handleRestore` or `handleRestoreFile`.
 */
import { ChevronDown, ClipboardPaste, FileUp, LogIn, type LucideIcon, ScanLine } from 'lucide-react';
import { MIN_HANDLE_LENGTH } from '../foundation/handle';
import { useT } from '../foundation/LocaleProvider';
import { Banner, Button, PasswordField, type PasswordFieldProps, TextArea } from '../ui';
import { isEncryptedPayload } from '../vault/migrationLink';
import { isTooShort } from '../vault/passwordBox';
import { GateCard } from './GateCard';
import { GateForm, type GateFormProps, GateLinks } from './GateForm';
import { ConfirmPassword, GatePassword } from './GatePassword';
import { QuorIdField } from './QuorIdField';
import type { VaultGateState } from './useVaultGate';
import styles from './VaultGate.module.css';

/**
 * How the user restores the account. `pass`: the old device's pairing code, which contains the encrypted account. `secret`: a recovery
 * phrase or private key. `cloud`: handle and password.
 */
function restoreMethodOf({ restoreMnemonic, legacyOpen }: VaultGateState): 'pass' | 'secret' | 'cloud' {
  // The content is checked before the toggle, so a pairing code that gets into the field for the
  // phrase switches the form to `pass`, even while `legacyOpen` is set. Once the code is cleared,
  // `legacyOpen` decides again.
  if (isEncryptedPayload(restoreMnemonic)) return 'pass';
  return legacyOpen ? 'secret' : 'cloud';
}

/**
 * Whether the button of `TypedForm` can be pressed. `FileForm` has its own, simpler condition.
 */
function canRestore(gate: VaultGateState): boolean {
  // Applies to all three methods: each needs the account's password, and none can start while the
  // handle is still being looked up or awaited.
  if (isTooShort(gate.password) || gate.isResolvingId || gate.isHandleAwaited) return false;
  const typed = gate.manualRestoreQuorId.trim();
  // A phrase or key alone is not enough. The handle must be known too, either found from the
  // phrase or typed by the user.
  const hasSecret = gate.restoreMnemonic.trim() !== '' && Boolean(gate.resolvedQuorId || typed);
  // Works out the condition of each method and then picks the one that applies. With `cloud`, for
  // example, a handle counts without the spaces around it and needs at least `MIN_HANDLE_LENGTH`
  // characters.
  return { pass: !isTooShort(gate.transferPassword), secret: hasSecret, cloud: typed.length >= MIN_HANDLE_LENGTH }[
    restoreMethodOf(gate)
  ];
}

export function VaultRestoreForm({ gate }: GateFormProps) {
  // Removing the file sets `gate.file` to `null`, which brings back `TypedForm`.
  return gate.file ? <FileForm gate={gate} file={gate.file} /> : <TypedForm gate={gate} />;
}

/**
 * One form for three methods. With a pairing code, the cards for importing, the field for the
 * phrase and the toggle disappear, and the code's own password is asked for as well. Pressing the
 * toggle empties `restoreMnemonic`, so no phrase stays behind in `gate` after its field is hidden.
 */
function TypedForm({ gate }: GateFormProps) {
  const t = useT();
  const { isLoading, change } = gate;
  const way = restoreMethodOf(gate);
  // Not the same as `legacyOpen`, which may still be set while a pairing code is loaded. The field
  // for the phrase must stay hidden then, because it would show the code.
  const isOpen = way === 'secret';
  return (
    <GateForm onSubmit={gate.handleRestore}>
      {way !== 'pass' && (
        <div className={styles.bring}>
          <ImportCard Icon={ScanLine} name="scanCard" onPress={gate.openScanner} />
          <ImportCard Icon={FileUp} name="fileCard" onPress={gate.handleChooseFile} />
        </div>
      )}
      {way === 'pass' ? (
        <Banner title={t('gate.chatsStay')} action={{ label: t('vault.scanMigrateBtn'), onPress: gate.openScanner }}>
          {t('gate.chatsInstead')}
        </Banner>
      ) : (
        <Banner>{t('gate.chatsStay')}</Banner>
      )}
      <RestoredAccount gate={gate} />
      {isOpen && (
        <TextArea
          label={t('vault.restoreInputLabel')}
          beside={{
            label: gate.smartPasted ? (
              <span className={styles.good}>✓ {t('vault.pasteSuccess')}</span>
            ) : (
              <>
                <ClipboardPaste size={14} /> {t('vault.smartPaste')}
              </>
            ),
            onPress: gate.handleSmartPaste,
          }}
          placeholder={t('vault.restoreInputPh')}
          hint={t('gate.phraseHint')}
          error={gate.isNoSecret && t('vault.restoreInvalidMnemonic')}
          minRows={3}
          autoCapitalize="none"
          autoComplete="off"
          autoCorrect="off"
          autoFocus
          spellCheck={false}
          className={styles.phrase}
          value={gate.restoreMnemonic}
          onChange={(restoreMnemonic) => change({ restoreMnemonic })}
        />
      )}
      {way === 'pass' && (
        <TransferPassword gate={gate} label={t('gate.pairingPassword')} hint={t('gate.pairingPasswordHint')} />
      )}
      {isOpen ? <NewPassword gate={gate} /> : <OwnPassword gate={gate} />}
      {way !== 'pass' && (
        <button
          type="button"
          className={styles.toggle}
          aria-expanded={isOpen}
          onClick={() => change({ legacyOpen: !isOpen, restoreMnemonic: '' })}
        >
          {t(isOpen ? 'gate.closeLegacy' : 'gate.openLegacy')}
          <ChevronDown size={16} />
        </button>
      )}
      <Button
        submit
        variant="primary"
        wide
        icon={<LogIn size={18} />}
        disabled={!isLoading && !canRestore(gate)}
        busy={isLoading && t('vault.unlockDecrypting')}
      >
        {t(way === 'secret' ? 'vault.restoreSubmitBtn' : 'gate.signIn')}
      </Button>
      <OtherWays gate={gate} />
    </GateForm>
  );
}

/** Asks for the password of a transfer file or pairing code, which the user chose on the old device. */
function TransferPassword({ gate, label, ...rest }: GateFormProps & Omit<PasswordFieldProps, 'value' | 'onChange'>) {
  // `rest` comes first, so a caller can add a hint or placeholder but cannot replace the value or
  // the settings below. Autofill is off because a saved password would be that of the account and
  // not this one.
  return (
    <PasswordField
      {...rest}
      label={`${label}\u00a0*`}
      autoComplete="off"
      autoFocus
      value={gate.transferPassword}
      onChange={(transferPassword) => gate.change({ transferPassword })}
    />
  );
}

/** Asks for the password of the account, and not for that of a transfer file or pairing code. */
function OwnPassword({ gate }: GateFormProps) {
  const t = useT();
  // With a file or a pairing code, two passwords are on the screen, so a hint tells which one
  // belongs here. When signing in by handle there is only one, and a placeholder is enough.
  const isMoving = gate.file !== null || restoreMethodOf(gate) === 'pass';
  return (
    <GatePassword
      gate={gate}
      label={`${t('vault.accountPassword')}\u00a0*`}
      placeholder={isMoving ? undefined : t('gate.passwordPlaceholder')}
      hint={isMoving && t('gate.ownPasswordHint')}
      autoComplete="current-password"
    />
  );
}

/** Asks for a new password for the account. The recovery phrase opens the account without the former password. */
function NewPassword({ gate }: GateFormProps) {
  // `new-password` is more than a note to the browser: `GatePassword` reads it to show the hints
  // for a new password and the error for one that is too short.
  const t = useT();
  return (
    <>
      <GatePassword
        gate={gate}
        label={`${t('vault.restoreNewPwdHint')}\u00a0*`}
        placeholder={t('vault.newPasswordPlaceholder')}
        autoComplete="new-password"
      />
      <ConfirmPassword gate={gate} />
    </>
  );
}

/** Restores the account from a transfer file, which opens with the password that was chosen on the old device. */
function FileForm({ gate, file }: GateFormProps & { file: File }) {
  const t = useT();
  const { transferPassword, password, isLoading, change } = gate;
  // The file's password only has to be filled in, whereas the account's password must also have
  // the minimum length.
  const isReady = transferPassword !== '' && !isTooShort(password);
  return (
    <GateForm onSubmit={gate.handleRestoreFile}>
      <GateCard
        emoji="📄"
        tone="success"
        title={t('gate.fileLoaded')}
        text={file.name}
        side={
          <Button small onClick={() => change({ file: null })}>
            {t('gate.clearPass')}
          </Button>
        }
      />
      <TransferPassword gate={gate} label={t('gate.filePassword')} placeholder={t('gate.filePasswordHint')} />
      <OwnPassword gate={gate} />
      <Button
        submit
        variant="primary"
        wide
        icon={<LogIn size={18} />}
        disabled={!isLoading && !isReady}
        busy={isLoading && t('profile.processing')}
      >
        {t('vault.restoreSubmitBtn')}
      </Button>
      <OtherWays gate={gate} />
    </GateForm>
  );
}

/**
 * The link to unlocking appears only if this device already has an account. Otherwise its entry is
 * `false`, which `GateLinks` skips.
 */
function OtherWays({ gate }: GateFormProps) {
  const t = useT();
  return (
    <GateLinks
      links={[
        gate.hasVault && [t('vault.haveAccountToLogin'), () => gate.switchTo('unlock')],
        [t('vault.createNewAccount'), gate.switchToCreate],
      ]}
    />
  );
}

/**
 * `name` is also part of the text keys: `scanCard` gives `gate.scanCardTitle` and
 * `gate.scanCardHint`. A further name needs both texts.
 */
type ImportCardProps = { Icon: LucideIcon; name: 'scanCard' | 'fileCard'; onPress(): unknown };

/** A large button that scans the old device's code or opens its transfer file. */
function ImportCard({ Icon, name, onPress }: ImportCardProps) {
  const t = useT();
  return (
    <button type="button" className={styles.scanCard} onClick={onPress}>
      <Icon size={28} />
      <span>
        <strong>{t(`gate.${name}Title`)}</strong>
        {t(`gate.${name}Hint`)}
      </span>
    </button>
  );
}

/** Shows which account will be restored. If that is unknown, asks for its handle. */
function RestoredAccount({ gate }: Pick<GateFormProps, 'gate'>) {
  const t = useT();
  const { resolvedQuorId, change } = gate;
  // Checked first, because a pairing code contains the account itself and makes any handle
  // unnecessary. Clearing the code returns to one of the cases below.
  if (restoreMethodOf(gate) === 'pass')
    return (
      <GateCard
        emoji="🔐"
        tone="success"
        title={t('gate.passLoaded')}
        text={t('gate.passLoadedHint')}
        side={
          <Button small onClick={() => change({ restoreMnemonic: '' })}>
            {t('gate.clearPass')}
          </Button>
        }
      />
    );
  // A running lookup comes before its result, so no earlier handle is shown as found while the
  // search goes on.
  if (gate.isResolvingId)
    return <GateCard emoji="🔍" title={t('vault.restoreResolvingId')} text={t('vault.restoreResolvingSub')} />;
  // The button lets the user stop waiting and type the handle instead.
  if (gate.isHandleAwaited)
    return (
      <GateCard
        emoji="📡"
        title={t('gate.handleAwaited')}
        text={t('gate.handleAwaitedText')}
        side={
          <Button small onClick={gate.handleClearResolvedId}>
            {t('gate.handleTyped')}
          </Button>
        }
      />
    );
  if (resolvedQuorId)
    return (
      <GateCard
        emoji="🎉"
        text={t('vault.restoreAccountResolved')}
        title={`@${resolvedQuorId}`}
        side={
          <Button small onClick={gate.handleClearResolvedId}>
            {t('vault.restoreChangeId')}
          </Button>
        }
      />
    );
  // The recovery phrase tells to which account it belongs, so no field for the handle is needed.
  if (gate.legacyOpen && !gate.autoResolveOff) return null;
  // Reached when the user signs in by handle, or uses a phrase after the automatic lookup was
  // turned off. What is typed here is the handle that `canRestore` checks.
  return (
    <QuorIdField
      label={`${t('gate.idLabel').trim()}\u00a0*`}
      placeholder={t('gate.idPlaceholder')}
      autoFocus
      value={gate.manualRestoreQuorId}
      onChange={(manualRestoreQuorId) => change({ manualRestoreQuorId })}
    />
  );
}
