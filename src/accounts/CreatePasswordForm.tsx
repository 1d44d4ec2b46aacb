/*
 * Draws the step of signing up in which the user sets a nickname and a password for the handle
 * chosen before. All values live in `gate`: the fields write to it through `change`, and
 * submitting calls its `handleCompleteCreate`. The link at the end leads back to the choice of the
 * handle.
 */
import { ArrowLeft, CircleCheck } from 'lucide-react';
import { useT } from '../foundation/LocaleProvider';
import { MAX_NICKNAME_LENGTH } from '../foundation/nickname';
import { Button, Tag, TextField } from '../ui';
import { isTooShort } from '../vault/passwordBox';
import { GateCard } from './GateCard';
import { GateForm, type GateFormProps, GateLinks } from './GateForm';
import { ConfirmPassword, GatePassword } from './GatePassword';

/**
 * The hidden `username` input tells password managers to which handle the new password belongs.
 * The card shows its verified tag only if the handle was not guessed.
 */
export function CreatePasswordForm({ gate }: GateFormProps) {
  const t = useT();
  const { quorIdInput, nickname, password, isLoading, change } = gate;
  // Stricter than the errors below the fields. While the user is still typing a repetition that is
  // correct so far, `ConfirmPassword` shows no error, but the button stays disabled until both
  // passwords are equal.
  const isReady = !isTooShort(password) && password === gate.confirmPassword;
  return (
    <GateForm onSubmit={gate.handleCompleteCreate}>
      <GateCard
        emoji="💎"
        text={t('vault.quorIdLabel')}
        title={`@${quorIdInput}`}
        side={!gate.quorIdGuessed && <Tag tone="success">✓ {t('vault.stepVerify')}</Tag>}
      />
      <input hidden readOnly autoComplete="username" value={quorIdInput} />
      <TextField
        label={t('vault.nicknameLabel')}
        placeholder={t('vault.nicknamePlaceholder')}
        hint={t('vault.nicknameHint')}
        autoComplete="nickname"
        maxLength={MAX_NICKNAME_LENGTH}
        value={nickname}
        onChange={(nickname) => change({ nickname })}
      />
      <GatePassword
        gate={gate}
        label={`${t('vault.passwordLabel')}\u00a0*`}
        placeholder={t('vault.newPasswordPlaceholder')}
        autoComplete="new-password"
        autoFocus
      />
      <ConfirmPassword gate={gate} />
      <Button
        submit
        variant="primary"
        wide
        icon={<CircleCheck size={18} />}
        disabled={!isLoading && !isReady}
        busy={isLoading && t('vault.unlockDecrypting')}
      >
        {t('vault.completeRegister')}
      </Button>
      <GateLinks
        links={[
          [
            <>
              <ArrowLeft size={16} /> {t('vault.back')}
            </>,
            // Clear a nickname that equals the handle. The app filled it in, and it would no longer fit if the user now chooses another
            // handle.
            () => change({ mode: 'create_account', nickname: nickname === quorIdInput ? '' : nickname }),
          ],
        ]}
      />
    </GateForm>
  );
}
