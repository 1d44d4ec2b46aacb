/*
 * Shows the secret of the open account in two stages and offers a field for opening another
 * account. At first there is an export button, which stays disabled until `exportAck` is set. Once
 * `exportedPrivkey` has a value, the secret takes its place, with buttons for copying and
 * clearing. The state is in the `transfer` object of the panel, including whether the secret is
 * readable, so this tab keeps none itself.
 */
import { Eye, EyeOff } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { Banner, Button, IconButton } from '../../ui';
import { KeyInput } from './KeyInput';
import { PasswordQuestion } from './PanelAnswers';
import { PrivacyCheckbox } from './TransferTab';
import styles from './transfer.module.css';
import type { AccountTransfer } from './useAccountTransfer';

/** Of a hidden secret, this many characters at its beginning and at its end are visible. */
const VISIBLE_CHARACTERS_AT_EACH_END_OF_SECRET = 8;
/**
 * The number of bullets is fixed, so the masked form does not show how long the secret is.
 */
const BULLETS_SHOWN_IN_PLACE_OF_SECRET = '•'.repeat(32);

/** Shows the recovery phrase or private key of the open account, or opens another account on this device by its key. For advanced users. */
export function AdvancedKeyTab({ transfer }: { transfer: AccountTransfer }) {
  const t = useT();
  const { exportedPrivkey, exportAck, busy, privkeyCopied } = transfer;
  return (
    <section className={styles.card} aria-labelledby="transfer-key">
      <h2 id="transfer-key">{t('account.privkeyTitle')}</h2>
      <Banner tone="warning">{t('account.privkeyWarning')}</Banner>
      <PrivacyCheckbox transfer={transfer} />
      {exportedPrivkey ? (
        <>
          <Secret transfer={transfer} secret={exportedPrivkey} />
          <div className={styles.buttons}>
            <Button onClick={transfer.handleCopyPrivkey}>
              {t(privkeyCopied ? 'account.privkeyCopied' : 'account.copyPrivkey')}
            </Button>
            <Button variant="danger" onClick={transfer.clearExportedKey}>
              {t('account.clearExportedPrivkey')}
            </Button>
          </div>
        </>
      ) : (
        <Button disabled={!exportAck} busy={busy && t('account.processing')} onClick={transfer.handleExportPrivkey}>
          {t('account.exportPrivkey')}
        </Button>
      )}
      <PasswordQuestion transfer={transfer} asks={['reveal_privkey']} />
      <KeyInput transfer={transfer} nickname />
    </section>
  );
}

function Secret({ transfer, secret }: { transfer: AccountTransfer; secret: string }) {
  const t = useT();
  const { showPrivkeyPlain: isPlain, change } = transfer;
  // Of a secret with 64 characters, the first 8 and the last 8 are shown, and the bullets stand
  // for the 48 between them.
  const masked = [
    secret.slice(0, VISIBLE_CHARACTERS_AT_EACH_END_OF_SECRET),
    BULLETS_SHOWN_IN_PLACE_OF_SECRET,
    secret.slice(-VISIBLE_CHARACTERS_AT_EACH_END_OF_SECRET),
  ];
  // `data-masked` becomes `undefined` for a readable secret, because React would write `false` as
  // the text “false”, and a style rule that only asks for the attribute would still match.
  return (
    <div className={styles.secret}>
      <code data-masked={!isPlain || undefined}>{isPlain ? secret : masked.join(' ')}</code>
      <IconButton
        label={t(isPlain ? 'ui.hidePassword' : 'ui.showPassword')}
        onClick={() => change({ showPrivkeyPlain: !isPlain })}
      >
        {isPlain ? <EyeOff size={20} /> : <Eye size={20} />}
      </IconButton>
    </div>
  );
}
