import { useEffect, useRef } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { Button, isEnter, PasswordField } from '../../ui';
import styles from './transfer.module.css';
import type { AccountTransfer } from './useAccountTransfer';

/** What a press led to: the question for a password, and what came of it. */
export function PanelAnswers({ transfer }: { transfer: AccountTransfer }) {
  const { passwordPrompt, notice, error } = transfer;
  return (
    <>
      {passwordPrompt && <Question key={passwordPrompt.mode} transfer={transfer} />}
      <Said key={`${notice} ${error}`} notice={notice} error={error} />
    </>
  );
}

/** Stands in the panel, so that what it is about can still be read. */
function Question({ transfer }: { transfer: AccountTransfer }) {
  const t = useT();
  const { passwordPrompt, passwordPromptInput: typed, busy, change } = transfer;
  const isCode = passwordPrompt?.mode === 'decrypt_qr';
  return (
    <section className={styles.card} data-best>
      <PasswordField
        label={t(isCode ? 'account.inputMigratePassphrase' : 'account.vaultPrompt')}
        placeholder={t(isCode ? 'account.passphrasePh' : 'account.vaultPromptPh')}
        autoComplete={isCode ? 'off' : 'current-password'}
        autoFocus
        disabled={busy}
        value={typed}
        onChange={(text) => change({ passwordPromptInput: text })}
        onKeyDown={(event) => {
          if (isEnter(event) && typed) transfer.submitPasswordPrompt();
        }}
      />
      <div className={styles.buttons}>
        <Button disabled={busy} onClick={transfer.cancelPasswordPrompt}>
          {t('common.cancel')}
        </Button>
        <Button
          variant="primary"
          disabled={!typed}
          busy={busy && t('account.processing')}
          onClick={transfer.submitPasswordPrompt}
        >
          {t('common.confirm')}
        </Button>
      </div>
    </section>
  );
}

/** The panel is long: what is new at its end comes into sight. */
function Said({ notice, error }: { notice: string | null; error: string | null }) {
  const lines = useRef<HTMLDivElement>(null);
  useEffect(() => {
    lines.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  if (!notice && !error) return null;
  return (
    <div ref={lines} className={styles.said}>
      {notice && <p role="status">{notice}</p>}
      {error && <p role="alert">{error}</p>}
    </div>
  );
}
