import { Bell, BellOff, Volume2, VolumeX } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { playMessageSound } from '../device/messageSound';
import { useDeviceSetting } from '../device/useDeviceSetting';
import { useServices } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useT } from '../foundation/LocaleProvider';
import { Button, SegmentedControl, SettingsRow, SettingsSection } from '../ui';
import styles from './NotificationsSection.module.css';
import type { PushStatus } from './notificationBackend';

/**
 * Turns notifications on and off for this device, and can show a sample. `children` are further rows, such as the one for the phone's
 * background service.
 */
export function NotificationsSection({ children }: { children?: ReactNode }) {
  const t = useT();
  const { platformPush } = useServices();
  const [status, setStatus] = useState<PushStatus>();
  const [hasSound] = useDeviceSetting('messageSound');
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const busy = isBusy && t('profile.pushing');

  // Look again whether notifications are on when the user comes back from the system's settings, where they can be turned off. Also do so
  // when the language has changed, because the state is a translated text.
  useEffect(() => {
    void t;
    setError('');
    const look = () => void platformPush.getStatus().then(setStatus, () => undefined);
    look();
    addEventListener('focus', look);
    return () => removeEventListener('focus', look);
  }, [platformPush, t]);

  async function run(change: () => Promise<string>) {
    Haptics.light();
    setBusy(true);
    try {
      setError(await change());
      setStatus(await platformPush.getStatus());
    } catch (failure) {
      // This error means that the code for notifications could not be loaded.
      setError(errorMessageFor(failure, 'profile.saveFail'));
    }
    setBusy(false);
  }
  const turnOn = () =>
    run(async () => {
      const { ok, status: problem } = await platformPush.enable();
      // After the user has refused notifications, the system does not ask again. They can then only be allowed in its settings.
      if (!ok && status?.isBlocked) void platformPush.openNotificationSettings();
      return ok ? '' : problem;
    });
  function test() {
    Haptics.light();
    void platformPush.sendTestNotification();
  }
  const turnOff = () => run(() => platformPush.disable().then(() => ''));

  return (
    <SettingsSection
      id="notify"
      icon={status?.enabled ? <Bell size={20} /> : <BellOff size={20} />}
      title={t('profile.notifications')}
      value={status && status.label + t(hasSound ? 'profile.soundOnSuffix' : 'profile.soundOffSuffix')}
      intro={t('profile.notifyIntro')}
    >
      {error && <p role="alert">{error}</p>}
      <div className={styles.buttons}>
        {status?.enabled ? (
          <>
            <Button disabled={isBusy} onClick={test}>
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
      {children}
      <MessageSoundRow />
      <PrivacyChoice />
    </SettingsSection>
  );
}

function MessageSoundRow() {
  const t = useT();
  const [isOn, setOn] = useDeviceSetting('messageSound');
  function change(next: boolean) {
    setOn(next);
    // When the user switches the sound on, play it, so that they know how it sounds.
    if (next) playMessageSound();
    else Haptics.light();
  }
  return (
    <SettingsRow
      icon={isOn ? <Volume2 size={20} /> : <VolumeX size={20} />}
      title={t('profile.inAppSound')}
      text={t(isOn ? 'profile.inAppSoundOn' : 'profile.inAppSoundOff')}
      toggle={{ checked: isOn, onChange: change }}
    />
  );
}

/**
 * Lets the user choose whether notifications say what has happened, such as a friend request, or only that something has. At every setting,
 * names of people and texts of messages stay hidden.
 */
function PrivacyChoice() {
  const t = useT();
  const [mode, setMode] = useDeviceSetting('notificationPrivacy');
  return (
    <div className={styles.privacy}>
      <p>{t('profile.notifyShow')}</p>
      <SegmentedControl
        label={t('profile.notifyShow')}
        options={[
          { value: 'full', label: t('profile.notifyFull'), hint: t('profile.notifyFullHint') },
          { value: 'hide_content', label: t('profile.notifyHidden'), hint: t('profile.notifyHiddenHint') },
          { value: 'stealth', label: t('profile.notifyStealth'), hint: t('profile.notifyStealthHint') },
        ]}
        value={mode}
        onChange={(next) => {
          Haptics.light();
          setMode(next);
        }}
      />
    </div>
  );
}
