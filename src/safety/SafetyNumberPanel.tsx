/*
 * Presents one safety number in several forms. `number` has its groups separated by spaces for
 * people to read, and `digits` is joined for the code. The visible number is hidden from screen
 * readers, which get the spoken form instead. The QR image and the copy button both use the same
 * code.
 */
import { Check, Copy, QrCode } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { Button, QrImage, useCopy } from '../ui';
import styles from './SafetyNumberPanel.module.css';
import { SAFETY_QR_PREFIX } from './safetyCompareStatus';

const COPIED_TO_CLIPBOARD_NOTICE_MS = 1_500;

/** Separates the digits, because a screen reader would read each group of five as one large number. */
const toSpoken = (number: string) =>
  number
    .split(/\s+/)
    .map((group) => [...group].join(' '))
    .join(', ');

/** Shows the safety number as digits and as a QR code, and copies it. */
export function SafetyNumberPanel({ number, digits }: { number: string; digits: string }) {
  const t = useT();
  // The QR code is open at first, so the other person can scan it without another tap.
  const [isCodeOpen, setCodeOpen] = useState(true);
  const [isCopied, copy] = useCopy(COPIED_TO_CLIPBOARD_NOTICE_MS);
  // The prefix is part of the copied text too, so whoever pastes it for comparison enters the
  // prefixed code and not bare digits.
  const code = SAFETY_QR_PREFIX + digits;

  return (
    <div className={styles.panel}>
      <p className={styles.number} aria-hidden="true">
        {number}
      </p>
      <p className="visually-hidden">{toSpoken(number)}</p>
      {isCodeOpen && (
        <figure className={styles.code}>
          <QrImage value={code} label={t('safety.qrHint')} size={180} />
          <figcaption aria-hidden="true">{t('safety.qrHint')}</figcaption>
        </figure>
      )}
      <div className={styles.actions}>
        <Button small icon={isCopied ? <Check size={18} /> : <Copy size={18} />} onClick={() => copy(code)}>
          {t(isCopied ? 'safety.copied' : 'safety.copy')}
        </Button>
        <Button small icon={<QrCode size={18} />} aria-expanded={isCodeOpen} onClick={() => setCodeOpen(!isCodeOpen)}>
          {t(isCodeOpen ? 'safety.hideQr' : 'safety.showQr')}
        </Button>
      </div>
    </div>
  );
}
