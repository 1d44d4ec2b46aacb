/*
 * Shows the sheet in which a contact's safety number is compared and their session can be renewed.
 * `SafetyNumber` obtains the number through a hook and mounts `Comparison` once it is ready.
 * `Comparison` checks it against the stored verification and adds or removes that mark. It does
 * not keep the result itself: the change comes back through the store, which also updates the icon
 * in the title. `SessionRenewal` works independently of the number, so it can be used even if the
 * calculation failed.
 */
import { RefreshCw, ShieldCheck, ShieldQuestion } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useApp, useServices, useStore } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useT } from '../foundation/LocaleProvider';
import type { Did } from '../foundation/records';
import { displayNameForDid } from '../messaging/contactList';
import { handleResetSession } from '../messaging/receiving/handleResetSession';
import { verifiedRecordFor } from '../messaging/stored/contactStore';
import { markVerified, unmarkVerified } from '../messaging/stored/verifiedMarks';
import { Banner, BottomSheet, Button, SheetTitle, Spinner, useCloseLayer } from '../ui';
import { SafetyNumberCompare } from './SafetyNumberCompare';
import { SafetyNumberPanel } from './SafetyNumberPanel';
import styles from './SafetyNumberSheet.module.css';
import { safetyDigitsOnly } from './safetyCompareStatus';
import { useSafetyNumber } from './useSafetyNumber';

type Peer = { did: Did; name: string };

/** Lets two people compare their safety number: if both devices show the same one, nobody intercepts their messages. */
export function SafetyNumberSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const t = useT();
  const name = useApp((state) => displayNameForDid(state.contacts, did));
  // Asks only whether a record exists, so the title does not have to wait for the number.
  // `Comparison` checks the digits and removes a record that no longer fits.
  const isVerified = useApp((state) => verifiedRecordFor(state.verifiedPeers, did) !== undefined);
  return (
    <BottomSheet
      title={
        <SheetTitle
          icon={
            isVerified ? <ShieldCheck size={20} aria-hidden="true" /> : <ShieldQuestion size={20} aria-hidden="true" />
          }
          isGood={isVerified}
        >
          {t('safety.title')}
        </SheetTitle>
      }
      tall
      onClose={onClose}
    >
      <div className={styles.content}>
        <div>
          <p>{t('safety.intro', { name })}</p>
          <p className={styles.small}>{t('safety.where', { name })}</p>
        </div>
        <SafetyNumber did={did} name={name} />
        <SessionRenewal did={did} name={name} />
        <p className={styles.small}>{t('safety.footer', { did })}</p>
      </div>
    </BottomSheet>
  );
}

/**
 * `Comparison` is mounted only in the 'ready' state, so it can rely on having a number, and what
 * it remembers is lost when the view leaves that state.
 */
function SafetyNumber({ did, name }: Peer): ReactNode {
  const t = useT();
  const view = useSafetyNumber(did);
  switch (view.status) {
    case 'calculating':
      return (
        <p role="status" className={styles.waiting}>
          <Spinner size={18} /> {t('safety.calculating')}
        </p>
      );
    case 'failed':
      return (
        <Banner tone="danger" action={{ label: t('common.retry'), onPress: view.retry }}>
          {errorMessageFor(view.error, 'safety.calcFail')}
        </Banner>
      );
    case 'ready':
      return <Comparison did={did} name={name} number={view.number} />;
  }
}

function Comparison({ did, name, number }: Peer & { number: string }) {
  const t = useT();
  const store = useStore();
  const services = useServices();
  // Both sides are reduced to digits before they are compared, so a difference in spacing, such as
  // '11111 22222' against '1111122222', is not taken for a changed number.
  const digits = safetyDigitsOnly(number);
  const verified = useApp((state) => verifiedRecordFor(state.verifiedPeers, did));
  // Remembers that the number changed. Removing the record makes `isOutdated` false again, so a
  // warning that depended on it would vanish as soon as it appeared.
  const [hasChanged, setChanged] = useState(false);
  const isVerified = verified !== undefined && safetyDigitsOnly(verified.digits) === digits;

  // If the safety number has changed since the user verified it, the contact is no longer verified.
  const isOutdated = verified !== undefined && !isVerified;
  // Runs after rendering, because it changes the store. Once the record is gone, `isOutdated`
  // turns false and the effect runs again but stops at its first line. The warning stays until the
  // user verifies the new number.
  useEffect(() => {
    if (!isOutdated) return;
    setChanged(true);
    unmarkVerified({ store, services }, did).catch((error) => console.warn('[SafetyNumber] still verified', error));
  }, [isOutdated, store, services, did]);

  function confirm() {
    // Saves the digits without spaces. The button changes when the new record arrives through the
    // store, and a failure is only logged.
    markVerified({ store, services }, did, digits).catch((error) => console.warn('[SafetyNumber] not saved', error));
  }

  return (
    <>
      {hasChanged && !isVerified && (
        <Banner tone="danger" title={t('reset.title')}>
          {t('reset.body', { name })}
        </Banner>
      )}
      <SafetyNumberPanel number={number} digits={digits} />
      <SafetyNumberCompare digits={digits} name={name} isVerified={isVerified} onConfirm={confirm} />
    </>
  );
}

/** A button that begins a new encrypted session with the contact, after the user has confirmed it. */
function SessionRenewal({ did, name }: Peer) {
  const t = useT();
  const services = useServices();
  const close = useCloseLayer();
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  async function renew() {
    const { overlays, historyStore } = services;
    // The answer from the history store changes only the wording. The user has to confirm in both
    // cases.
    const text = (await historyStore.canAutoReset(did)) ? t('reset.manualAsk', { name }) : t('reset.manualBody');
    if (!(await overlays.confirm({ title: t('reset.manualTitle'), text, confirmLabel: t('reset.manualConfirm') })))
      return;
    // Set only after the dialog, so the button does not look busy while the user is still
    // deciding, and declining leaves nothing to undo.
    setBusy(true);
    // A failure comes back as a text to show, not as an exception. A null result also clears the
    // message of an earlier attempt.
    const failure = await handleResetSession(services, did);
    setBusy(false);
    setProblem(failure);
    // After a failure the sheet stays open, since the reason is shown in it, in place of the hint.
    if (!failure) close();
  }

  return (
    <div className={styles.renewal}>
      <Button wide icon={<RefreshCw size={18} />} busy={isBusy && t('safety.resetting')} onClick={renew}>
        {t('safety.resetCta')}
      </Button>
      {problem ? (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      ) : (
        <p className={styles.small}>{t('safety.resetHint')}</p>
      )}
    </div>
  );
}
