import { FileLock2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { chooseFile } from '../../foundation/chooseFile';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import type { TextKey } from '../../foundation/texts/catalogs';
import { type BackupMeta, getBackupMeta } from '../../messaging/stored/backupMeta';
import { dateTimeLabel } from '../../messaging/wording/timeLabels';
import { Banner, Button, Checkbox } from '../../ui';
import styles from './backup.module.css';
import { exportBackup, type OpenedBackup, restoreBackup } from './backupFile';
import { done, failed, Notice, type NoticeText, useNotice } from './notice';
import type { BackupNudgeLevel } from './nudgeLevel';
import { PassphraseField } from './PassphraseField';
import { usePassphrase } from './usePassphrase';

const problems: Record<Extract<OpenedBackup, string>, TextKey> = {
  'no backup': 'backup.notBackup',
  'wrong password': 'backup.wrongPassword',
  'another account': 'backup.wrongDid',
};

type Props = {
  /** True if the parent component has a title already, so that this panel shows none. */
  embedded?: boolean;
  /** How strongly to remind the user to make a backup: `none` not at all, `dot` by a hint, `modal` by a warning. */
  nudgeLevel?: BackupNudgeLevel;
  onBackupDone?(): void;
};

/** Saves the chat history as a file, or restores it from one. */
export function LocalBackupPanel({ embedded = false, nudgeLevel = 'none', onBackupDone }: Props) {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const pass = usePassphrase();
  const { password, isLongEnough } = pass;
  const [doing, setDoing] = useState<'export' | 'restore' | null>(null);
  const [notice, setNotice] = useNotice();
  const [meta, setMeta] = useState<BackupMeta | null>(null);

  useEffect(() => {
    getBackupMeta().then(setMeta, () => undefined);
  }, []);

  async function run(what: typeof doing, fallback: TextKey, work: () => Promise<NoticeText>) {
    setDoing(what);
    setNotice(null);
    try {
      setNotice(await work());
    } catch (error) {
      console.error('[LocalBackup] failed', error);
      setNotice({ tone: 'danger', text: errorMessageFor(error, fallback) });
    }
    setDoing(null);
  }

  const save = () =>
    run('export', 'backup.fail', async () => {
      const saved = await exportBackup({ store, services }, password);
      if (!saved) return { tone: 'info', key: 'backup.notSaved' };
      setMeta(saved);
      onBackupDone?.();
      Haptics.medium();
      return done('backup.downloaded', { n: saved.itemCount });
    });

  async function restore() {
    const file = await chooseFile('application/json,.json');
    if (!file) return;
    await run('restore', 'backup.restoreFail', async () => {
      const answer = await restoreBackup({ store, services }, password, file);
      if (typeof answer === 'string') return failed(problems[answer]);
      Haptics.medium();
      return done('backup.restored');
    });
  }

  async function generate() {
    if (await pass.generate()) setNotice({ tone: 'info', key: 'backup.generated' });
  }

  return (
    <section className={styles.form} aria-label={t('backup.title')}>
      {!embedded && (
        <h2 className={styles.title}>
          <FileLock2 size={20} aria-hidden="true" /> {t('backup.title')}
        </h2>
      )}
      <p className={styles.hint}>{t('backup.intro')}</p>
      {nudgeLevel !== 'none' && notice?.tone !== 'success' && (
        <Banner tone={nudgeLevel === 'modal' ? 'danger' : 'info'}>
          {t(nudgeLevel === 'modal' ? 'backup.nudgeStrong' : 'backup.nudgeSoft')}
        </Banner>
      )}
      {meta && (
        <p className={styles.hint}>
          {t('backup.lastRun', {
            when: dateTimeLabel(meta.lastRunAt),
            n: meta.itemCount,
            kb: Math.round(meta.sizeBytes / 1024),
          })}
        </p>
      )}
      <PassphraseField
        pass={pass}
        label={t('backup.password')}
        placeholder={t('backup.passwordPh')}
        generateLabel={t('backup.generate')}
        onGenerate={() => void generate()}
      />
      <Banner tone="warning">{t('backup.irrevocable')}</Banner>
      <Checkbox checked={pass.isKept} onChange={pass.setKept}>
        {t('backup.ack')}
      </Checkbox>
      <div className={styles.buttons}>
        <Button
          variant="primary"
          disabled={!isLongEnough || !pass.isKept || doing === 'restore'}
          busy={doing === 'export' && t('backup.processing')}
          onClick={() => void save()}
        >
          {t('backup.export')}
        </Button>
        <Button
          disabled={!isLongEnough || doing === 'export'}
          busy={doing === 'restore' && t('backup.processing')}
          onClick={() => void restore()}
        >
          {t('backup.restore')}
        </Button>
      </div>
      <Notice notice={notice} />
    </section>
  );
}
