/*
 * Shows in a settings row whether notifications are on, and opens to reveal the buttons that
 * change it. The status comes from `platformPush` and is read when the row appears, when the
 * window gets the focus and after a change. Turning on and turning off share one routine, which
 * runs the change, shows the text it returns and then reads the status again. Until the first
 * reading arrives, the row looks as if notifications were off.
 */
import { Bell, BellOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { Button, SettingsRow } from '../ui';
import styles from './NotificationsRow.module.css';
import type { PushStatus } from './pushForm';

/** Turns notifications on and off for this device, and shows what one looks like. */
export function NotificationsRow() {
  const t = useT();
  const { platformPush } = useServices();
  const [status, setStatus] = useState<PushStatus>();
  const [isOpen, setOpen] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const busy = isBusy && t('profile.pushing');

  // Also after the user comes back from the system's settings, and in another language.
  useEffect(() => {
    // Status labels arrive as finished text, so a new `t` has to trigger a new reading. A failed
    // reading leaves the last known status on screen.
    void t;
    const look = () => void platformPush.getStatus().then(setStatus, () => undefined);
    look();
    addEventListener('focus', look);
    return () => removeEventListener('focus', look);
  }, [platformPush, t]);

  // `change` returns the text of a problem, or an empty string, which also removes an earlier
  // alert.
  async function run(change: () => Promise<string>) {
    Haptics.light();
    setBusy(true);
    setError(await change());
    setStatus(await platformPush.getStatus());
    setBusy(false);
  }
  // `status` is still the one from before this attempt when `isBlocked` is checked.
  const turnOn = () =>
    run(async () => {
      const { ok, status: problem } = await platformPush.enable();
      // Where the system does not even ask, its settings are the only way.
      if (!ok && status?.isBlocked) void platformPush.openNotificationSettings();
      return ok ? '' : problem;
    });
  const turnOff = () => run(() => platformPush.disable().then(() => ''));

  return (
    <SettingsRow
      icon={status?.enabled ? <Bell size={20} /> : <BellOff size={20} />}
      title={t('profile.notifications')}
      text={status?.label}
      onPress={() => setOpen(!isOpen)}
    >
      {isOpen && (
        <div className={styles.body}>
          <p>{t('profile.notifyIntro')}</p>
          {error && <p role="alert">{error}</p>}
          {status?.enabled ? (
            <>
              <Button disabled={isBusy} onClick={() => void platformPush.sendTestNotification()}>
                {t('profile.testPush')}
              </Button>
              <Button variant="danger" busy={busy} onClick={() => void turnOff()}>
                {t('profile.disablePush')}
              </Button>
            </>
          ) : (
            <Button variant="primary" busy={busy} onClick={() => void turnOn()}>
              {t('profile.enablePush')}
            </Button>
          )}
        </div>
      )}
    </SettingsRow>
  );
}
