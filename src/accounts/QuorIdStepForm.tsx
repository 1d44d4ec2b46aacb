/*
 * Draws the step of signing up in which the user chooses a handle. Each change goes to `gate`,
 * which reports back whether the handle is being checked, free, taken or only guessed, and the
 * field shows this as a hint, a mark and an error. Submitting calls `handleAccountStep`. The links
 * lead to the scanner, or to an existing account: by unlocking if this device has one, otherwise
 * by restoring.
 */
import { ArrowRight, Check, ScanLine, X } from 'lucide-react';
import { MAX_HANDLE_LENGTH } from '../foundation/handle';
import { useT } from '../foundation/LocaleProvider';
import { Button } from '../ui';
import { GateForm, type GateFormProps, GateLinks } from './GateForm';
import { QuorIdField } from './QuorIdField';
import styles from './VaultGate.module.css';

/**
 * Takes up to six base-36 characters after the "0." of a random number. For example, 0.5 is "0.i"
 * in base 36 and gives `quor_i`.
 */
const randomQuorId = () => `quor_${Math.random().toString(36).slice(2, 8)}`;

export function QuorIdStepForm({ gate }: GateFormProps) {
  const t = useT();
  // `quorIdAvailable` has three states: `true`, `false`, and neither while there is no answer. So
  // the cross is drawn only for `false`, while the button needs `true`.
  const { quorIdAvailable, quorIdChecking, quorIdError, quorIdGuessed, hasVault, change } = gate;
  const setQuorId = (quorIdInput: string) => change({ quorIdInput });

  // The order matters. A running check hides the previous answer, and a guessed handle gets its
  // own text before it could be called available.
  function status() {
    if (quorIdChecking) return t('vault.quorIdChecking');
    if (quorIdGuessed) return t('gate.quorIdGuessed');
    if (quorIdAvailable) return <span className={styles.good}>✓ {t('vault.quorIdAvailable')}</span>;
    return t('vault.quorIdHint');
  }

  return (
    <GateForm onSubmit={gate.handleAccountStep}>
      <QuorIdField
        label={`${t('vault.quorIdLabel')}\u00a0*`}
        beside={{ label: t('gate.randomId'), onPress: () => setQuorId(randomQuorId()) }}
        placeholder={t('vault.quorIdPlaceholder')}
        maxLength={MAX_HANDLE_LENGTH}
        autoFocus
        value={gate.quorIdInput}
        onChange={setQuorId}
        valid={quorIdAvailable === true && !quorIdGuessed}
        error={quorIdError}
        hint={<span role="status">{status()}</span>}
        after={
          gate.quorIdInput && (
            <span className={styles.mark} data-available={quorIdAvailable ?? undefined} aria-hidden="true">
              {quorIdChecking && '...'}
              {quorIdAvailable === true && !quorIdGuessed && <Check size={20} />}
              {quorIdAvailable === false && <X size={20} />}
            </span>
          )
        }
      />
      <Button submit variant="primary" wide disabled={!quorIdAvailable}>
        {t('gate.nextPassword')}
        <ArrowRight size={18} />
      </Button>
      <GateLinks
        links={[
          [
            <>
              <ScanLine size={16} /> {t('vault.scanMigrateBtn')}
            </>,
            gate.openScanner,
          ],
          [t('vault.haveAccountToLogin'), () => gate.switchTo(hasVault ? 'unlock' : 'restore')],
        ]}
      />
    </GateForm>
  );
}
