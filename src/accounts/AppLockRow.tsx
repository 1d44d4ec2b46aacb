import { Lock } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { useApp, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { Button, PasswordField, SettingsRow } from '../ui';
import { appLockRemainingSeconds, disableAppLock, isValidPin, sanitizePinInput, setAppLockPin } from '../vault/appLock';
import styles from './AppLockRow.module.css';

/** Sets, changes and takes away the PIN that covers the screen. */
export function AppLockRow() {
  const t = useT();
  const isOn = useApp((state) => state.appLockOn);
  const [isOpen, setOpen] = useState(false);
  return (
    <SettingsRow
      icon={<Lock size={20} />}
      title={t('profile.appLock')}
      text={isOpen && t('profile.lockIntro')}
      value={t(isOn ? 'profile.lockOn' : 'profile.lockOff')}
      onPress={() => setOpen(!isOpen)}
    >
      {isOpen && <PinForm isOn={isOn} onDone={() => setOpen(false)} />}
    </SettingsRow>
  );
}

function PinForm({ isOn, onDone }: { isOn: boolean; onDone(): void }) {
  const t = useT();
  const store = useStore();
  const [current, setCurrent] = useState('');
  const [next, setNext] = useState('');
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);

  async function run(change: () => Promise<boolean>, isOnAfter: boolean) {
    setBusy(true);
    const isDone = await change().catch(() => false);
    setBusy(false);
    if (!isDone) {
      const minutes = Math.ceil(appLockRemainingSeconds() / 60);
      return setError(minutes ? t('applock.lockedOut', { minutes }) : t('profile.lockWrong'));
    }
    store.set('appLockOn', isOnAfter);
    onDone();
  }

  function save(event: FormEvent) {
    event.preventDefault();
    if (!isValidPin(next)) return setError(t('profile.lockPinInvalid'));
    const options = isOn ? { currentPin: current } : {};
    void run(() => setAppLockPin(next, options).then(() => true), true);
  }

  const digits = { inputMode: 'numeric', autoComplete: 'off', hideLabel: true } as const;
  const busy = isBusy && t('profile.processing');
  return (
    <form className={styles.form} onSubmit={save}>
      {isOn && (
        <PasswordField
          {...digits}
          label={t('profile.lockCurrentPh')}
          placeholder={t('profile.lockCurrentPh')}
          value={current}
          onChange={(text) => setCurrent(sanitizePinInput(text))}
          autoFocus
        />
      )}
      <PasswordField
        {...digits}
        label={t('profile.lockNewPh')}
        placeholder={t('profile.lockNewPh')}
        value={next}
        onChange={(text) => setNext(sanitizePinInput(text))}
        error={error}
        autoFocus={!isOn}
      />
      <div className={styles.buttons}>
        {isOn && (
          <Button busy={busy} onClick={() => void run(() => disableAppLock(current), false)}>
            {t('profile.lockDisable')}
          </Button>
        )}
        <Button submit variant="primary" busy={busy}>
          {t(isOn ? 'common.save' : 'profile.lockEnable')}
        </Button>
      </div>
    </form>
  );
}
