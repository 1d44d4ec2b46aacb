import { useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { PasswordField, type PasswordFieldProps } from '../ui';
import { isTooShort } from '../vault/passwordBox';
import { guessHint } from './GuessTime';
import type { VaultGateState } from './useVaultGate';

type Props = { gate: VaultGateState } & Omit<PasswordFieldProps, 'value' | 'onChange'>;

/** The password field of the sign-in screen. Its eye button also shows the repeated password. Below a new password are hints. */
export function GatePassword({ gate, ...rest }: Props) {
  const t = useT();
  const isNew = rest.autoComplete === 'new-password';
  const hint = isNew && (
    <>
      {t('vault.passwordHint')}
      {guessHint(gate.password)}
    </>
  );
  return (
    <PasswordField
      hint={hint}
      error={isNew && gate.confirmPassword !== '' && isTooShort(gate.password) && t('vault.pwdTooShort')}
      {...rest}
      value={gate.password}
      onChange={(password) => gate.change({ password })}
      shown={gate.showPassword}
      onShownChange={(showPassword) => gate.change({ showPassword })}
    />
  );
}

/**
 * The field for the repeated password. While the user types, a repetition that is correct so far is no error. If it is still incomplete
 * when the user leaves the field, it is one.
 */
export function ConfirmPassword({ gate: { password, confirmPassword, showPassword, change } }: Pick<Props, 'gate'>) {
  const t = useT();
  const [isTyping, setTyping] = useState(true);
  const isBegun = isTyping && password.startsWith(confirmPassword);
  const isOther = !isTooShort(password) && confirmPassword !== '' && confirmPassword !== password && !isBegun;
  return (
    <PasswordField
      label={`${t('vault.confirmPasswordLabel')}\u00a0*`}
      placeholder={t('vault.confirmPasswordPlaceholder')}
      autoComplete="new-password"
      error={isOther && t('vault.pwdMismatch')}
      value={confirmPassword}
      onChange={(confirmPassword) => change({ confirmPassword })}
      shown={showPassword}
      onFocus={() => setTyping(true)}
      onBlur={() => setTyping(false)}
    />
  );
}
