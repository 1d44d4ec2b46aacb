/*
 * Shows what `transfer` has to say or ask: results at the end of the settings, and password
 * questions beside the buttons that caused them. Both kinds of box scroll into view when they
 * appear. The typed password and its error live in `transfer`, so these components only draw them
 * and report edits, confirming and cancelling.
 */
import { useT } from '../../foundation/LocaleProvider';
import { Button, isEnter, PasswordField } from '../../ui';
import styles from './transfer.module.css';
import type { AccountTransfer, PasswordPrompt } from './useAccountTransfer';

type Props = { transfer: AccountTransfer };

/** Shows the result of an action at the end of the transfer settings. Scrolls to the result, because these settings are long. */
export function PanelAnswers({ transfer: { notice, error } }: Props) {
  // The key contains both texts, so a different message mounts a new element, which scrolls into
  // view again. Repeating the same message keeps the element and does not scroll.
  return (notice || error) && <Said key={`${notice} ${error}`} notice={notice} error={error} />;
}

/**
 * React calls this with the element when it mounts and with null when it is removed. It is defined
 * outside the components so that it stays the same function: a new one in each render would be
 * called again and scroll on each key press.
 */
const comeIntoSight = (element: HTMLElement | null) => element?.scrollIntoView({ block: 'nearest' });

function Said({ notice, error }: Pick<AccountTransfer, 'notice' | 'error'>) {
  return (
    <div ref={comeIntoSight} className={styles.said}>
      {notice && <p role="status">{notice}</p>}
      {error && <p role="alert">{error}</p>}
    </div>
  );
}

/** Asks for a password, directly below the buttons that need it. `asks` lists the actions of these buttons. */
export function PasswordQuestion({ transfer, asks }: Props & { asks: readonly PasswordPrompt['mode'][] }) {
  const mode = transfer.passwordPrompt?.mode;
  // Several sections can show this component for one `transfer`, and `asks` picks the one that
  // answers: in mode `decrypt_qr`, a section that lists only `export_file` stays empty. The key
  // mounts a new question when the mode changes, so that it takes the focus and scrolls into view.
  return mode && asks.includes(mode) && <Question key={mode} transfer={transfer} isCode={mode === 'decrypt_qr'} />;
}

function Question({ transfer, isCode }: Props & { isCode: boolean }) {
  const t = useT();
  const { passwordPromptInput: typed, promptError, busy, change } = transfer;
  return (
    <div ref={comeIntoSight} className={styles.card} data-best>
      <PasswordField
        label={t(isCode ? 'account.inputMigratePassphrase' : 'account.vaultPrompt')}
        placeholder={t(isCode ? 'account.passphrasePh' : 'account.vaultPromptPh')}
        autoComplete={isCode ? 'off' : 'current-password'}
        autoFocus
        readOnly={busy}
        error={promptError}
        value={typed}
        onChange={(text) => change({ passwordPromptInput: text, promptError: null })}
        onKeyDown={(event) => {
          // Enter on an empty field does nothing, just as the confirm button is disabled then.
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
    </div>
  );
}
