/*
 * Collects the evidence that two safety numbers agree and reports it through `onConfirm`; saving
 * the result is left to the parent. Typed, pasted and scanned input all end up in one state value,
 * and the status is derived from it in each render. That status decides which controls appear: the
 * scan button goes away on a match, and the checkbox is offered only while nothing has been
 * entered to compare. Once the parent passes `isVerified`, the button merely shows the result.
 */
import { ScanLine, ShieldCheck, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { Button, Checkbox, QrScannerModal, TextArea } from '../ui';
import styles from './SafetyNumberCompare.module.css';
import { isSafetyCode, safetyCompareStatus } from './safetyCompareStatus';

type Props = { digits: string; name: string; isVerified: boolean; onConfirm(): void };

/** Confirms a safety number: the app compares what was typed, pasted or scanned, or the user says that they compared it by eye. */
export function SafetyNumberCompare({ digits, name, isVerified, onConfirm }: Props) {
  const t = useT();
  const [typed, setTyped] = useState('');
  const [isAcknowledged, setAcknowledged] = useState(false);
  const [isScanning, setScanning] = useState(false);
  const status = safetyCompareStatus(typed, digits);
  // A tick counts only while the status is 'idle'. If the user ticks the box and then enters a
  // wrong number, the box disappears but its state stays true; without the check of the status,
  // the mismatch could still be confirmed.
  const canConfirm = status === 'match' || (status === 'idle' && isAcknowledged);

  function confirm() {
    // A verified contact's button is only marked with `aria-disabled`, so it still receives
    // clicks. This keeps them from confirming again.
    if (isVerified) return;
    Haptics.medium();
    onConfirm();
  }

  return (
    <div className={styles.compare}>
      <div>
        <TextArea
          label={t('safety.compareTitle')}
          placeholder={t('safety.comparePh')}
          className={styles.typed}
          value={typed}
          onChange={setTyped}
          inputMode="numeric"
          autoComplete="off"
          spellCheck={false}
          error={
            status === 'mismatch' && (
              <>
                <strong className={styles.mismatch}>
                  <TriangleAlert size={16} aria-hidden="true" />
                  {t('safety.mismatch')}
                </strong>
                {t('safety.mismatchHint', { name })}
              </>
            )
          }
        />
        <p role="status" className={styles.match}>
          {status === 'match' && t('safety.match')}
          {isVerified && <span className="visually-hidden">{t('sessionMenu.safetyOk')}</span>}
        </p>
      </div>
      {!isVerified && status !== 'match' && (
        <Button wide icon={<ScanLine size={18} />} onClick={() => setScanning(true)}>
          {t('safety.scanStart')}
        </Button>
      )}
      {isScanning && (
        <QrScannerModal
          accepts={isSafetyCode}
          onScan={(code) => {
            // The scanned code goes into the text field and is compared like typed input, so a
            // code from another contact shows the same mismatch error.
            setTyped(code);
            setScanning(false);
          }}
          onClose={() => setScanning(false)}
        />
      )}
      {status === 'idle' && !isVerified && (
        <Checkbox checked={isAcknowledged} onChange={setAcknowledged}>
          {t('safety.faceAck')}
        </Checkbox>
      )}
      {/* After the safety number is confirmed, the button is not `disabled`, because it would lose the keyboard focus. */}
      <Button
        variant={isVerified ? 'plain' : 'primary'}
        wide
        icon={<ShieldCheck size={18} />}
        disabled={!isVerified && !canConfirm}
        aria-disabled={isVerified || undefined}
        onClick={confirm}
      >
        {t(isVerified ? 'safety.verified' : status === 'match' ? 'safety.confirmMatch' : 'safety.markVerified')}
      </Button>
    </div>
  );
}
