/*
 * Backs up the account to the gateway or restores it from there, on two tabs that share one form
 * and one password. `submit` picks `backup` or `restore`, and both go through `run`, which handles
 * the busy flag and thrown errors. Expected refusals come back as string answers and become
 * notices. Success ends in `succeeded`, and after a restore the sheet also closes itself.
 */
import { Cloud } from 'lucide-react';
import { type FormEvent, useEffect, useMemo, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import type { TextKey } from '../../foundation/texts/catalogs';
import { dateTimeLabel } from '../../messaging/wording/timeLabels';
import { BottomSheet, Button, PasswordField, SegmentedControl } from '../../ui';
import styles from './backup.module.css';
import { type CloudBackupMeta, getLastBackupMeta } from './cloudBackupMeta';
import { type BackupAnswer, createCloudBackupService, type RestoreAnswer } from './cloudBackupService';
import { done, failed, Notice, type NoticeText, useNotice } from './notice';
import { snoozeBackupReminder } from './snoozeBackupReminder';

/**
 * Checked for new backups only. A restore sends whatever non-empty password was entered.
 */
const MIN_CLOUD_BACKUP_PASSWORD_LENGTH = 6;
/**
 * Warn the user when a backup takes this share of the gateway's size limit. The remaining space is enough for the new messages of some
 * months.
 */
const WARN_ABOVE_PART_OF_BACKUP_SIZE_LIMIT = 0.8;
/**
 * Leaves the success notice readable for a moment before the sheet goes away.
 */
const CLOSE_BACKUP_SHEET_AFTER_RESTORE_MS = 1_200;

type Tab = 'backup' | 'restore';
/**
 * Derived from the string answers of a restore, so a new one fails to compile until `problems` has
 * a text for it.
 */
type Problem = Extract<RestoreAnswer, string>;
const problems: Record<Problem, TextKey> = {
  none: 'backup.noCloudBackupFound',
  refused: 'backup.cloudRefused',
  unreachable: 'backup.cloudUnreachable',
  'wrong password': 'backup.cloudWrongPassword',
};

/** The sheet that makes or restores the account's backup at the gateway. */
export function CloudBackupSheet({ tab: first = 'backup', onClose }: { tab?: Tab; onClose(): void }) {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const did = useApp((state) => state.myIdentity?.did ?? '');
  // Kept between renders because the effect below depends on it; a new service on each render
  // would ask for the size share again each time.
  const cloud = useMemo(() => createCloudBackupService({ store, services }), [store, services]);
  // The prop sets just the starting tab. Changing it later does not move an open sheet.
  const [tab, setTab] = useState(first);
  const [password, setPassword] = useState('');
  const [again, setAgain] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [isOver, setOver] = useState(false);
  // While set, this takes the place of the `room` warning, which returns on the backup tab once
  // the notice is cleared.
  const [notice, setNotice] = useNotice();
  /** A warning if the next backup is too large for the gateway, or soon will be. */
  const [room, setRoom] = useState<NoticeText | null>(null);
  const [last, setLast] = useState(() => getLastBackupMeta(did));

  useEffect(() => {
    const look = (share: number) => {
      // A share of 1.05 is too large, 0.857 warns with 85 percent, and exactly 0.8 gives no
      // warning. Rounding down keeps the figure from overstating the share.
      if (share > 1) setRoom(failed('backup.cloudTooLarge'));
      else if (share > WARN_ABOVE_PART_OF_BACKUP_SIZE_LIMIT)
        setRoom({ tone: 'info', key: 'backup.cloudNearlyFull', params: { percent: Math.floor(share * 100) } });
    };
    // The warning is optional, so a failed lookup is ignored and a backup can still be tried.
    cloud.shareOfRoom().then(look, () => undefined);
  }, [cloud]);

  useEffect(() => {
    if (!isOver) return;
    // The cleanup stops the timer if the sheet is closed by hand first. A new `onClose` function
    // from the parent restarts the wait.
    const timer = setTimeout(onClose, CLOSE_BACKUP_SHEET_AFTER_RESTORE_MS);
    return () => clearTimeout(timer);
  }, [isOver, onClose]);

  function choose(next: Tab) {
    Haptics.light();
    setTab(next);
    // An answer about one tab would mislead on the other. The typed password is kept across the
    // switch.
    setNotice(null);
  }

  // Passed to the service, which calls it with a number for the text, so the question can come up
  // in the middle of a backup.
  const mayReplace = (n: number) =>
    services.overlays.confirm({
      title: t('backup.replaceTitle'),
      text: t('backup.replaceText', { n }),
      confirmLabel: t('backup.replaceConfirm'),
      danger: true,
    });

  async function backup() {
    if (password.length < MIN_CLOUD_BACKUP_PASSWORD_LENGTH) return setNotice(failed('backup.passwordTooShort'));
    if (password !== again) return setNotice(failed('backup.passwordsMismatch'));
    const answer = await run<BackupAnswer>(() => cloud.backup(password, mayReplace), 'backup.cloudBackupFail');
    if (answer === 'too large') setNotice(failed('backup.cloudTooLarge'));
    if (answer === 'refused' || answer === 'unreachable') setNotice(failed('backup.cloudBackupFail'));
    // Ends without a further notice for every answer except `saved`. That includes undefined, for
    // which `run` has already shown the error.
    if (answer !== 'saved') return;
    // Reads the stored figures again, since the state was filled when the sheet opened and would
    // still show the previous backup.
    setLast(getLastBackupMeta(did));
    succeeded('backup.cloudBackupSuccess');
  }

  async function restore() {
    const answer = await run<RestoreAnswer>(() => cloud.restore(password), 'backup.restoreFail');
    // Undefined means that `run` caught an error and has shown it.
    if (!answer) return;
    // A string names a problem and leaves the sheet open with the password still filled in, ready
    // for another attempt.
    if (typeof answer === 'string') return setNotice(failed(problems[answer]));
    succeeded('backup.restoreSuccess');
    setOver(true);
  }

  // Clears the old notice, then returns the answer of `work`, or undefined if it threw. `failure`
  // is the fallback text for the error message. Callers must therefore handle undefined apart from
  // the string answers.
  async function run<T>(work: () => Promise<T>, failure: TextKey): Promise<T | undefined> {
    setBusy(true);
    setNotice(null);
    try {
      return await work();
    } catch (error) {
      console.error('[CloudBackup] failed', error);
      setNotice({ tone: 'danger', text: errorMessageFor(error, failure) });
      return undefined;
    } finally {
      // Runs on both paths, before the caller handles the answer, so the form is usable again by
      // the time a notice appears.
      setBusy(false);
    }
  }

  // Shared by both directions, so a restore puts off the backup reminder too. Emptying the
  // password fields also disables the button, which keeps the same action from being sent again at
  // once.
  function succeeded(key: TextKey) {
    Haptics.medium();
    snoozeBackupReminder();
    setPassword('');
    setAgain('');
    setNotice(done(key));
  }

  const isBackup = tab === 'backup';
  function submit(event: FormEvent) {
    event.preventDefault();
    // An empty password is ignored without a notice, and so is a submit during a running backup or
    // restore.
    if (password && !isBusy) void (isBackup ? backup() : restore());
  }

  const title = (
    <span className={styles.title}>
      <Cloud size={20} aria-hidden="true" /> {t('backup.cloudTitle')}
    </span>
  );
  return (
    <BottomSheet title={title} second={t('backup.cloudSubtitle')} onClose={onClose}>
      <form className={styles.form} onSubmit={submit}>
        <SegmentedControl
          label={t('backup.cloudTitle')}
          options={[
            { value: 'backup', label: `☁️ ${t('backup.tabBackup')}` },
            { value: 'restore', label: `📥 ${t('backup.tabRestore')}` },
          ]}
          value={tab}
          onChange={choose}
        />
        {last && <LastBackup meta={last} />}
        <Notice notice={notice ?? (isBackup ? room : null)} />
        <p className={styles.hint}>{t(isBackup ? 'backup.createHint' : 'backup.restoreHint')}</p>
        <PasswordField
          label={t(isBackup ? 'backup.enterBackupPassword' : 'backup.enterRestorePassword')}
          autoComplete={isBackup ? 'new-password' : 'current-password'}
          value={password}
          onChange={setPassword}
        />
        {isBackup && (
          <PasswordField
            label={t('backup.confirmBackupPassword')}
            autoComplete="new-password"
            value={again}
            onChange={setAgain}
          />
        )}
        <Button
          submit
          variant="primary"
          wide
          disabled={!password && !isBusy}
          busy={isBusy && t(isBackup ? 'backup.encrypting' : 'backup.decrypting')}
        >
          {t(isBackup ? 'backup.btnCreate' : 'backup.btnRestore')}
        </Button>
      </form>
    </BottomSheet>
  );
}

/**
 * A missing or zero time is shown as never, not as a date.
 */
function LastBackup({ meta: { lastBackupAt, messageCount } }: { meta: CloudBackupMeta }) {
  const t = useT();
  return (
    <dl className={styles.figures}>
      <div>
        <dt>{t('backup.lastBackup')}</dt>
        <dd>{lastBackupAt ? dateTimeLabel(lastBackupAt) : t('common.never')}</dd>
      </div>
      <div>
        <dt>{t('backup.messages')}</dt>
        <dd>{t('backup.count', { n: messageCount })}</dd>
      </div>
    </dl>
  );
}
