/*
 * Shows the verification code and the encryption of a call in a dialog. The values come from the
 * call's `securityMetrics`, which may still be missing, so each has a text to fall back on. Both
 * close buttons are small components inside the `Dialog`, so that they can close it through
 * `useCloseLayer`.
 */
import { Check, ShieldCheck, X } from 'lucide-react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { Button, Dialog, IconButton, SheetTitle, useCloseLayer } from '../ui';
import styles from './CallSecuritySheet.module.css';
import type { CallUiState } from './callState';

/** How a call is encrypted, as the app tells the user if the browser does not report it. Browsers usually agree on this encryption. */
const CALL_ENCRYPTION_TEXT_IF_BROWSER_REPORTS_NOTHING = 'DTLS-SRTP (TLS_ECDHE_ECDSA_WITH_AES_128_GCM)';

/** Shows the code by which two people can check that nobody intercepts their call. */
export function CallSecuritySheet({ call, onClose }: { call: CallUiState; onClose(): void }) {
  const t = useT();
  const { securityMetrics, phase } = call;
  // Three cases: the code if there is one, dots if the call is connected but the code has not
  // arrived, and otherwise the text for connecting.
  const code = securityMetrics?.shortVerificationCode ?? (phase === 'connected' ? '...' : t('call.connecting'));
  // The empty object lets both names be undefined when there are no metrics. `dtlsCipher` alone
  // then decides whether the reported ciphers or the fallback text is shown.
  const { dtlsCipher, srtpCipher } = securityMetrics ?? {};
  return (
    <Dialog
      title={
        <div className={styles.title}>
          <SheetTitle icon={<ShieldCheck size={20} aria-hidden="true" />} isGood>
            {t('call.securityTitle')}
          </SheetTitle>
        </div>
      }
      text={t('call.securityDesc')}
      actions={<Done />}
      onClose={onClose}
    >
      <CloseCorner />
      <div className={styles.card}>
        <p>{t('call.securityVerifyCode')}</p>
        <p className={styles.code}>{code}</p>
        <p className={styles.hint}>{t('call.securityVerifyHint')}</p>
      </div>
      <dl className={styles.rows}>
        <dt>{t('call.securityCipherSuite')}</dt>
        <dd>{dtlsCipher ? `${dtlsCipher} / ${srtpCipher}` : CALL_ENCRYPTION_TEXT_IF_BROWSER_REPORTS_NOTHING}</dd>
        <dt>{t('call.securitySignalCipher')}</dt>
        <dd>{t('call.securitySignalDetail')}</dd>
      </dl>
    </Dialog>
  );
}

/**
 * The hook is called while rendering, and the function it returns becomes the click handler.
 */
function CloseCorner() {
  const t = useT();
  return (
    <IconButton label={t('call.securityClose')} className={styles.corner} onClick={useCloseLayer()}>
      <X size={20} />
    </IconButton>
  );
}

/**
 * Separate from `CallSecuritySheet` because that component renders the `Dialog` and is therefore
 * outside it.
 */
function Done() {
  const t = useT();
  const close = useCloseLayer();
  return (
    <Button
      variant="primary"
      wide
      icon={<Check size={18} />}
      onClick={() => {
        Haptics.light();
        close();
      }}
    >
      {t('call.securityClose')}
    </Button>
  );
}
