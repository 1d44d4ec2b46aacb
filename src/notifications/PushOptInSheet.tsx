/*
 * Offers notifications in a bottom sheet whose footer holds the buttons. The sheet keeps the error
 * text, and the buttons fill or empty it through `onError`. A successful attempt closes the sheet
 * just as the button for later does, while a failed one leaves it open with the reason.
 */
import { Bell } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../device/haptics';
import { useApp, useServices } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useT } from '../foundation/LocaleProvider';
import { BottomSheet, Button, SheetTitle, useCloseLayer } from '../ui';
import styles from './PushOptInSheet.module.css';
import { settleOffer } from './pushOffer';

/** Asks whether the user wants to be notified of messages while the app is closed. */
export function PushOptInSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const [error, setError] = useState('');
  const title = <SheetTitle icon={<Bell size={20} aria-hidden="true" />}>{t('pushSheet.title')}</SheetTitle>;
  return (
    <BottomSheet
      title={title}
      footer={<Buttons onError={setError} />}
      onClose={() => {
        // A failed attempt does not come through here, so the user can try again in the same
        // sheet.
        settleOffer();
        onClose();
      }}
    >
      <p className={styles.text}>{t('pushSheet.body')}</p>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </BottomSheet>
  );
}

function Buttons({ onError }: { onError(text: string): void }) {
  const t = useT();
  const { platformPush } = useServices();
  const close = useCloseLayer();
  // Only the leading tab is connected to the gateway. In other tabs, this sheet cannot turn on notifications, and shows an error.
  const isLeader = useApp((state) => state.isCryptoLeader);
  const [isBusy, setBusy] = useState(false);

  async function enable() {
    // Returns before the busy state is set, so the button can be pressed again once this tab
    // leads.
    if (!isLeader) return onError(t('pushSheet.needOnline'));
    Haptics.medium();
    onError('');
    setBusy(true);
    // A refusal brings its own text in `status`, whereas a thrown error must first be turned into
    // one. Neither leaves the function early, so the button stops being busy in both cases.
    try {
      const { ok, status } = await platformPush.enable();
      if (ok) close();
      else onError(status);
    } catch (error) {
      onError(errorMessageFor(error, 'pushSheet.fail'));
    }
    setBusy(false);
  }

  return (
    <>
      <Button onClick={close}>{t('pushSheet.later')}</Button>
      <Button variant="primary" busy={isBusy && t('pushSheet.enabling')} onClick={() => void enable()}>
        {t('pushSheet.enable')}
      </Button>
    </>
  );
}
