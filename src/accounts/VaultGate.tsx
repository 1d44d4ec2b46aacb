import { useState } from 'react';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { Button, PasswordField, TextField } from '../ui';

export function VaultGate({ onOpen }: { onOpen(): void }) {
  const t = useT();
  const { gateActions, accountVault } = useServices();
  const [quorId, setQuorId] = useState('');
  const [password, setPassword] = useState('');
  const [error, setError] = useState<string | null>(null);
  const hasVault = accountVault.hasVault();
  async function submit() {
    const result = hasVault
      ? await gateActions.unlock(password)
      : await gateActions.createAccount({
          quorId,
          nickname: quorId,
          password,
          confirmPassword: password,
        });
    if ('data' in result) onOpen();
    else setError(result.error);
  }
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        void submit();
      }}
    >
      {!hasVault && <TextField label="QuorId" value={quorId} onChange={setQuorId} />}
      <PasswordField label={t('vault.setVaultPassword')} value={password} onChange={setPassword} />
      {error && <p role="alert">{error}</p>}
      <Button submit variant="primary">
        {t('common.confirm')}
      </Button>
    </form>
  );
}
