import { File as FileIcon, Zap } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { fileSizeText } from '../../messaging/wording/fileSizeText';
import { Button, Dialog, ProgressBar, useCloseLayer } from '../../ui';
import styles from './OfferFilesDialog.module.css';

type Props = { did: Did; files: readonly File[]; onClose(): void };

/**
 * Asks the user about each large file before offering it to the conversation. Such files are too large to be stored at the gateway, so the
 * receivers' apps fetch them from this device while both apps are open.
 */
export function OfferFilesDialog({ did, files, onClose }: Props) {
  const t = useT();
  const store = useStore();
  const { fileTransfers, toast } = useServices();
  const [index, setIndex] = useState(0);
  /**
   * After the user has agreed to offer a file, the app reads the whole file. This is how much it has read, from 0 to 1; null before that.
   */
  const [share, setShare] = useState<number | null>(null);
  const file = files[index]!;

  /**
   * Offers the file to the conversation, even if the user closes the dialog meanwhile. Returns true when the offer is in the conversation.
   */
  async function send(): Promise<boolean> {
    Haptics.light();
    setShare(0);
    try {
      return await fileTransfers.offer(did, file, setShare);
    } catch (error) {
      console.error('Failed to initiate P2P file send:', error);
      toast(errorMessageFor(error, 'common.unreadable'));
      return false;
    } finally {
      setShare(null);
    }
  }

  const isLast = index === files.length - 1;
  return (
    <Dialog
      title={t('p2pFile.title')}
      text={t('p2pFile.subtitle')}
      actions={<Actions send={send} isWorking={share !== null} next={isLast ? null : () => setIndex(index + 1)} />}
      onClose={() => {
        onClose();
        // The dialog asks about one file at a time. So if the user closes it, it opens again for the next file.
        if (!isLast) openSheet(store, 'offerFiles', { did, files: files.slice(index + 1) });
      }}
    >
      <div className={styles.file}>
        <FileIcon size={24} className={styles.icon} aria-hidden="true" />
        <span className={styles.lines}>
          <strong className={styles.name} title={file.name} dir="auto">
            {file.name}
          </strong>
          <span>{t('p2pFile.size', { size: fileSizeText(file.size, 2) })}</span>
        </span>
      </div>
      {share !== null && <ProgressBar value={share} label={t('p2pFile.preparing')} />}
      <div className={styles.note}>
        <strong>
          <Zap size={14} aria-hidden="true" /> {t('p2pFile.noteTitle')}
        </strong>
        <p>{t('p2pFile.note')}</p>
        <p>{t('p2pFile.stayOpen')}</p>
      </div>
    </Dialog>
  );
}

type ActionsProps = { send(): Promise<boolean>; isWorking: boolean; next: (() => void) | null };

function Actions({ send, isWorking, next }: ActionsProps) {
  const t = useT();
  const close = useCloseLayer();
  const goOn = next ?? close;
  const confirm = async () => (await send()) && goOn();
  return (
    <>
      <Button onClick={isWorking ? close : goOn}>{t(isWorking ? 'common.close' : 'common.cancel')}</Button>
      <Button variant="primary" busy={isWorking && t('p2pFile.preparing')} onClick={() => void confirm()}>
        {t('p2pFile.send')}
      </Button>
    </>
  );
}
