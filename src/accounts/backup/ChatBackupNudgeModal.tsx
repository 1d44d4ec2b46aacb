/*
 * Asks the user to make a backup, quoting the current message count. Declining only closes the
 * dialog, while accepting also stores a dismissal time and opens the profile tab.
 */
import { writeLocal } from '../../device/localStore';
import { useApp, useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, Dialog, useCloseLayer } from '../../ui';
import { durableMessageCount } from './nudgeLevel';

const DAY_MS = 86_400_000;
const REMIND_AGAIN_IF_PROMISED_BACKUP_MISSING_AFTER_MS = 600_000;

/**
 * The daily reminder to make a backup. If the user accepts but then makes no backup, the reminder comes again after
 * `REMIND_AGAIN_IF_PROMISED_BACKUP_MISSING_AFTER_MS`.
 */
export const ChatBackupNudgeModal = ({ onClose }: { onClose(): void }) => {
  const t = useT();
  const text = t('transferNudge.body', { n: String(useApp(durableMessageCount)) });
  return <Dialog title={t('transferNudge.title')} text={text} actions={<Answers />} onClose={onClose} />;
};

function Answers() {
  const t = useT();
  const { threads } = useServices();
  const close = useCloseLayer();

  function go() {
    // Stores a time in the past so that a full day since dismissal is nearly over: now −
    // 86,400,000 + 600,000 is 23 hours 50 minutes ago, which leaves ten minutes of the day.
    writeLocal(
      'halvex_backup_nudge_dismissed_at',
      String(Date.now() - DAY_MS + REMIND_AGAIN_IF_PROMISED_BACKUP_MISSING_AFTER_MS),
    );
    close();
    threads.openTab('profile', 'account');
  }
  return (
    <>
      <Button onClick={close}>{t('transferNudge.later')}</Button>
      <Button variant="primary" onClick={go}>
        {t('transferNudge.go')}
      </Button>
    </>
  );
}
