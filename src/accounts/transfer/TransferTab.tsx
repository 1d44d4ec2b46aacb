/*
 * Lays out the ways to move an account as a column of cards. The cards for the QR code and the
 * file work on the same `transfer` object, so they share its `passphrase`, its `busy` state and
 * its one open password question. The other two cards only open a sheet by its name in the store
 * and pass it no data. The checkbox for privacy is exported because the sheet with the recovery
 * words needs it too.
 */
import { QrCode, ScanLine, Smartphone } from 'lucide-react';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { Button, Checkbox, PasswordField, Tag } from '../../ui';
import { guessHint } from '../GuessTime';
import { CodeCapacityNote } from './CodeCapacityNote';
import { KeyInput } from './KeyInput';
import { LegacyBackupSection } from './LegacyBackupSection';
import { PasswordQuestion } from './PanelAnswers';
import styles from './transfer.module.css';
import type { AccountTransfer } from './useAccountTransfer';

/** All ways to move an account: directly between two devices, by QR code, by recovery phrase, or as a file. */
export function TransferTab({ transfer }: { transfer: AccountTransfer }) {
  // Both `MigrationCode` and `LegacyBackupSection` contain a `PasswordQuestion`. Their `asks`
  // lists must not overlap, or the same question would appear twice.
  return (
    <>
      <FaceToFace />
      <MigrationCode transfer={transfer} />
      <RecoveryWords />
      <LegacyBackupSection transfer={transfer} />
    </>
  );
}

function FaceToFace() {
  const t = useT();
  const store = useStore();
  return (
    <section className={styles.card} data-best aria-labelledby="transfer-full">
      <h2 id="transfer-full">
        {t('account.fullTitle')} <Tag tone="accent">{t('account.fullBadge')}</Tag>
      </h2>
      <p className={styles.hint}>{t('account.fullText')}</p>
      <Button variant="primary" icon={<Smartphone size={18} />} onClick={() => openSheet(store, 'faceToFace', {})}>
        {t('account.fullStart')}
      </Button>
    </section>
  );
}

/**
 * Serves both devices: the old one shows its code here, and the new one scans it. The question
 * below therefore covers two modes, `reveal_qr` for showing a code and `decrypt_qr` for opening
 * one, and `PasswordQuestion` words them differently.
 */
function MigrationCode({ transfer }: { transfer: AccountTransfer }) {
  const t = useT();
  // `missingForQr` is both the text that says what is still needed and the reason the button is
  // disabled, so the two cannot disagree. `KeyInput` appears while `inputPrivkey` is not empty and
  // edits that same field, so deleting its whole text also removes the form.
  const { userQuorId, contactsCount, codePassword, missingForQr, busy, exportedPrivkey, inputPrivkey } = transfer;
  return (
    <section className={styles.card} aria-labelledby="transfer-code">
      <h2 id="transfer-code">
        @{userQuorId} <Tag>QuorID</Tag>
      </h2>
      <p className={styles.subtitle}>{t('account.faceToFaceTitle')}</p>
      {contactsCount > 0 && (
        <span className={styles.count}>✓ {t('account.contactsCount', { n: String(contactsCount) })}</span>
      )}
      <p className={styles.hint}>
        {t('account.faceToFaceDesc')} {t('account.orSignIn', { id: userQuorId })}
      </p>
      <PasswordField
        label={t('account.codePassword')}
        placeholder={t('vault.newPasswordPlaceholder')}
        hint={
          <>
            {t('account.codePasswordHint')}
            {guessHint(codePassword)}
          </>
        }
        autoComplete="off"
        value={codePassword}
        onChange={(text) => transfer.change({ codePassword: text })}
      />
      <PrivacyCheckbox transfer={transfer} />
      {missingForQr && <p className={styles.hint}>{missingForQr}</p>}
      <div className={styles.buttons}>
        <Button
          variant="primary"
          icon={<QrCode size={18} />}
          disabled={Boolean(missingForQr)}
          busy={busy && t('account.processing')}
          onClick={transfer.handleShowQr}
        >
          {t('account.showMigrateQr')}
        </Button>
        <Button icon={<ScanLine size={18} />} onClick={transfer.handleStartScan}>
          {t('account.scanMigrate')}
        </Button>
      </div>
      <PasswordQuestion transfer={transfer} asks={['reveal_qr', 'decrypt_qr']} />
      {/* Says how many friends fitted into the QR code that was just shown. */}
      {exportedPrivkey && <CodeCapacityNote carried={transfer.carriedCount} left={transfer.leftCount} />}
      {inputPrivkey && <KeyInput transfer={transfer} />}
    </section>
  );
}

/** A checkbox by which the user confirms that nobody else sees the screen. Secrets are only shown while it is checked. */
export function PrivacyCheckbox({ transfer: { exportAck, change } }: { transfer: AccountTransfer }) {
  // The answer is stored as `exportAck` in the given `transfer`. In `RecoveryWordsSheet`, the
  // button that reveals the words stays disabled while it is false.
  const t = useT();
  return (
    <Checkbox checked={exportAck} onChange={(isSure) => change({ exportAck: isSure })}>
      {t('account.privkeyConfirmAck')}
    </Checkbox>
  );
}

/**
 * The sheet is opened by name, not imported, since it imports `PrivacyCheckbox` from here itself.
 * It calls `useAccountTransfer` on its own, so this card has no `transfer` to hand over.
 */
function RecoveryWords() {
  const t = useT();
  const store = useStore();
  return (
    <section className={styles.card} aria-labelledby="transfer-phrase">
      <h2 id="transfer-phrase">{t('account.wordsTitle')}</h2>
      <p className={styles.hint}>{t('account.wordsText')}</p>
      <Button onClick={() => openSheet(store, 'recoveryWords', {})}>{t('account.viewMnemonic')}</Button>
    </section>
  );
}
