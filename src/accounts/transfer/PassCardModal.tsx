/*
 * Shows a finished QR code in a dialog and saves it as a picture card on request. The caller draws
 * the code and passes it as a data URL together with the counts of friends; this component keeps
 * no state. Saving hands the same data URL to `savePassCard`, and a toast appears only if no
 * picture was saved.
 */
import { ScanLine, X } from 'lucide-react';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, Dialog, IconButton, useCloseLayer } from '../../ui';
import { CodeCapacityNote } from './CodeCapacityNote';
import { savePassCard } from './passCard';
import styles from './transfer.module.css';

type Props = {
  isOpen: boolean;
  qrDataUrl: string | null;
  userQuorId: string;
  /** How many friends are in the QR code, and how many did not fit. */
  contactsCount?: number;
  leftCount?: number;
  onClose(): void;
};

/** Shows the account's QR code. The user can scan it with the new phone, or save it as a picture. */
export function PassCardModal({ isOpen, qrDataUrl, userQuorId, contactsCount = 0, leftCount = 0, onClose }: Props) {
  const t = useT();
  const { toast } = useServices();
  // An open dialog still waits for its picture, so a null `qrDataUrl` shows nothing. This check
  // has to follow the hooks, because React needs the same hooks in each render.
  if (!isOpen || !qrDataUrl) return null;

  // There are two ways to end without a picture. The result false, as after cancelling, gives
  // `account.notSaved`; a rejection, for example because the code could not be loaded as an image,
  // gives `account.exportFail`.
  const save = () =>
    savePassCard(qrDataUrl, userQuorId).then(
      (isSaved) => isSaved || toast(t('account.notSaved')),
      () => toast(t('account.exportFail')),
    );

  return (
    <Dialog
      title={
        <span className={styles.passTitle}>
          <ScanLine className={styles.icon} size={20} aria-hidden="true" /> {t('account.faceToFaceTitle')} <Close />
        </span>
      }
      onClose={onClose}
    >
      <div className={styles.pass}>
        {userQuorId && <span className={styles.handle}>@{userQuorId}</span>}
        <img className={styles.code} src={qrDataUrl} alt="Migrate QR" width={240} height={240} />
        {contactsCount > 0 && (
          <span className={styles.count}>✓ {t('account.contactsCount', { n: String(contactsCount) })}</span>
        )}
        <CodeCapacityNote carried={contactsCount} left={leftCount} />
        <p className={styles.hint}>{t('account.migrateQrHint')}</p>
      </div>
      <Button variant="primary" wide onClick={() => void save()}>
        {t('account.savePassCard')}
      </Button>
    </Dialog>
  );
}

/**
 * This is a component of its own so that `useCloseLayer` runs inside the `Dialog`, not in the
 * component that creates it.
 */
function Close() {
  const t = useT();
  const close = useCloseLayer();
  return (
    <IconButton label={t('common.close')} onClick={close}>
      <X size={20} />
    </IconButton>
  );
}
