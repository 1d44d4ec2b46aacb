/*
 * Draws the lock screen and passes what the user enters to its parent's functions. A PIN, the
 * account's password and the device's biometrics each have their own function, and a `true` from
 * it ends the work here, because the parent then removes the screen. PIN and password share one
 * text, one error and one ref, so switching between them has to clear the text. `isBusy` lets only
 * one attempt run at a time, whichever way it was started. After a refused PIN or password, the
 * field is emptied and focused again, and the reason is shown.
 */
import { Fingerprint, LockKeyhole } from 'lucide-react';
import { type FormEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { Button, classes, IconButton, PasswordField, PinField } from '../ui';
import { appLockRemainingSeconds, isBiometricUnlockEnabled, isValidPin } from '../vault/appLock';
import styles from './AppLockScreen.module.css';
import entrance from './entrance.module.css';

type Props = {
  /** Each of these functions returns whether it has unlocked the app. If so, the parent component removes the lock screen. */
  onUnlock(pin: string): Promise<boolean>;
  onBiometricUnlock?(): Promise<boolean>;
  /** Unlocks by the account's password, for a user who forgot the PIN. */
  onPasswordUnlock?(password: string): Promise<boolean>;
};

/** Covers the app until the PIN is typed. A PIN is checked without pressing the button as soon as it has 6 digits. */
export function AppLockScreen({ onUnlock, onBiometricUnlock, onPasswordUnlock }: Props) {
  const t = useT();
  const [usesPassword, setUsesPassword] = useState(false);
  const [text, setText] = useState('');
  const [error, setError] = useState<string | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  // Read once when the screen appears. The button and the automatic prompt need both the parent's
  // function and the user's setting.
  const [hasBiometrics] = useState(() => Boolean(onBiometricUnlock) && isBiometricUnlockEnabled());
  const field = useRef<HTMLInputElement>(null);
  // A password only has to contain something other than spaces, because whether it is correct is
  // known only after the attempt. It is passed on untrimmed.
  const isComplete = usesPassword ? text.trim() !== '' : isValidPin(text);

  function change(typed: string) {
    setText(typed);
    setError(null);
  }

  // Called after a failed attempt, so a lockout that this attempt caused is already counted.
  // Seconds are rounded up to minutes: 61 seconds give 2, 1 second gives 1, and 0 goes on to the
  // text for a wrong entry.
  function whyNot(): string {
    const minutes = Math.ceil(appLockRemainingSeconds() / 60);
    if (minutes) return t('applock.lockedOut', { minutes });
    return t(usesPassword ? 'gate.wrongPassword' : 'applock.wrong');
  }

  async function unlock(typed: string) {
    if (isBusy) return;
    setIsBusy(true);
    Haptics.light();
    // Takes the entry as a parameter, so a PIN that was just completed does not depend on `text`
    // being up to date. If the parent passed no function for passwords, the result is `undefined`
    // and counts as a refusal.
    const isOpen = await (usesPassword ? onPasswordUnlock : onUnlock)?.(typed);
    setIsBusy(false);
    if (isOpen) return;
    setText('');
    setError(whyNot());
    // Focus the field for the PIN or password again, because a press on the button took the focus away.
    field.current?.focus();
    Haptics.warning();
  }

  async function unlockWithBiometrics() {
    if (isBusy || !onBiometricUnlock) return;
    setIsBusy(true);
    setError(null);
    // A rejected promise counts as a failed attempt, so the screen does not stay busy. No error
    // text appears, and the user can still type the PIN.
    const isOpen = await onBiometricUnlock().catch(() => false);
    Haptics.trigger(isOpen ? 'success' : 'warning');
    setIsBusy(false);
  }

  // Opens the biometric prompt without a press when the screen appears. As an effect event it sees
  // the current props, while the effect itself can keep an empty dependency list and does not
  // prompt again at each render.
  const begin = useEffectEvent(() => void (hasBiometrics && unlockWithBiometrics()));
  useEffect(() => begin(), []);

  function submit(event: FormEvent) {
    event.preventDefault();
    if (isComplete) void unlock(text);
  }

  return (
    <main className={entrance.window}>
      <div className={classes(entrance.column, styles.panel)}>
        <span className={styles.icon}>
          <LockKeyhole size={30} />
        </span>
        <header className={styles.head}>
          <h1 className={entrance.title}>{t('applock.title')}</h1>
          <p className={entrance.lead}>{t(usesPassword ? 'applock.passwordHint' : 'applock.hint')}</p>
        </header>
        <form className={styles.form} onSubmit={submit}>
          {usesPassword ? (
            <PasswordField
              ref={field}
              label={t('vault.passwordLabel')}
              autoComplete="current-password"
              autoFocus
              error={error}
              value={text}
              onChange={change}
            />
          ) : (
            <PinField
              ref={field}
              label={t('applock.pinPh')}
              autoFocus
              error={error}
              value={text}
              onChange={change}
              onComplete={unlock}
            />
          )}
          <div className={styles.actions}>
            {hasBiometrics && (
              <IconButton
                label={t('wallet.bioPrompt')}
                variant="filled"
                disabled={isBusy}
                onClick={unlockWithBiometrics}
              >
                <Fingerprint size={24} />
              </IconButton>
            )}
            <Button
              submit
              variant="primary"
              wide
              disabled={!isBusy && !isComplete}
              busy={isBusy && t('applock.unlocking')}
            >
              {t('applock.unlock')}
            </Button>
          </div>
        </form>
        {onPasswordUnlock && (
          <button
            type="button"
            className={entrance.link}
            onClick={() => {
              setUsesPassword(!usesPassword);
              // Also removes the error, which belonged to the other field.
              change('');
            }}
          >
            {t(usesPassword ? 'applock.usePin' : 'applock.usePassword')}
          </button>
        )}
      </div>
    </main>
  );
}
