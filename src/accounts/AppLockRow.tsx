import { Lock } from 'lucide-react';
import { type FormEvent, useRef, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useDeviceSetting } from '../device/useDeviceSetting';
import { useStore } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useT } from '../foundation/LocaleProvider';
import { Button, PasswordField, SettingsSection } from '../ui';
import { appLockRemainingSeconds, disableAppLock, isValidPin, sanitizePinInput, setAppLockPin } from '../vault/appLock';
import styles from './AppLockRow.module.css';

/** The settings row that sets, changes or removes the PIN of the app lock. */
export function AppLockRow() {
  const t = useT();
  const isOn = useDeviceSetting('appLock')[0] !== null;
  const store = useStore();
  return (
    <SettingsSection
      id="applock"
      icon={<Lock size={20} />}
      title={t('profile.appLock')}
      value={t(isOn ? 'profile.lockOn' : 'profile.lockOff')}
      intro={t('profile.lockIntro')}
    >
      {/* A new React key empties the form when the app lock is turned on or off, also in another tab. */}
      <PinForm key={String(isOn)} isOn={isOn} onDone={() => store.set('settingsSection', null)} />
    </SettingsSection>
  );
}

function PinForm({ isOn, onDone }: { isOn: boolean; onDone(): void }) {
  const t = useT();
  const [current, setCurrent] = useState('');
  const [next, setNext] = useState('');
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  /** The first PIN field. It gets the focus after an error, because the wrong PIN was typed there. */
  const field = useRef<HTMLInputElement>(null);

  async function run(change: () => Promise<boolean>) {
    setBusy(true);
    const problem = await change().then(
      (isRight) => !isRight && t('profile.lockWrong'),
      (error) => errorMessageFor(error, 'profile.lockWrong'),
    );
    setBusy(false);
    if (problem) {
      const minutes = Math.ceil(appLockRemainingSeconds() / 60);
      setCurrent('');
      field.current?.focus();
      return setError(minutes ? t('applock.lockedOut', { minutes }) : problem);
    }
    Haptics.light();
    onDone();
  }

  function save(event: FormEvent) {
    event.preventDefault();
    const options = isOn ? { currentPin: current } : {};
    void run(() => setAppLockPin(next, options).then(() => true));
  }

  const digits = { inputMode: 'numeric', autoComplete: 'off', hideLabel: true } as const;
  const busy = isBusy && t('profile.processing');
  const hasCurrent = !isOn || isValidPin(current);
  return (
    <form className={styles.form} onSubmit={save}>
      {isOn && (
        <PasswordField
          {...digits}
          label={t('profile.lockCurrentPh')}
          placeholder={t('profile.lockCurrentPh')}
          ref={field}
          value={current}
          onChange={(text) => {
            setCurrent(sanitizePinInput(text));
            setError('');
          }}
          error={error}
          autoFocus
        />
      )}
      <PasswordField
        {...digits}
        label={t('profile.lockNewPh')}
        placeholder={t('profile.lockNewPh')}
        ref={isOn ? undefined : field}
        value={next}
        onChange={(text) => setNext(sanitizePinInput(text))}
        error={!isOn && error}
        autoFocus={!isOn}
      />
      <div className={styles.buttons}>
        {isOn && (
          <Button busy={busy} disabled={!hasCurrent} onClick={() => void run(() => disableAppLock(current))}>
            {t('profile.lockDisable')}
          </Button>
        )}
        <Button submit variant="primary" busy={busy} disabled={!hasCurrent || !isValidPin(next)}>
          {t(isOn ? 'common.save' : 'profile.lockEnable')}
        </Button>
      </div>
    </form>
  );
}
