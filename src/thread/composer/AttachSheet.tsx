import { FileLock, Image, type LucideIcon } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { chooseFile, PICTURE_FILES } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { ACCEPTED_FILES } from '../../messaging/media/fileTypes';
import { BottomSheet, useCloseLayer } from '../../ui';
import styles from './AttachSheet.module.css';

/** What can be sent beside text. */
export function AttachSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const t = useT();
  return (
    <BottomSheet title={t('chatActions.sheetTitle')} onClose={onClose}>
      <div className={styles.tiles}>
        <FileTile did={did} icon={Image} title="chatActions.image" accept={PICTURE_FILES} />
        <FileTile did={did} icon={FileLock} title="chatActions.file" accept={ACCEPTED_FILES} />
      </div>
    </BottomSheet>
  );
}

type FileTileProps = { did: Did; icon: LucideIcon; title: TextKey; accept: string };

function FileTile({ did, icon: Icon, title, accept }: FileTileProps) {
  const t = useT();
  const { attachments } = useServices();
  const close = useCloseLayer();

  async function choose() {
    Haptics.light();
    close();
    const file = await chooseFile(accept);
    if (file) await attachments.send(did, [file]);
  }

  return (
    <button type="button" className={styles.tile} onClick={() => void choose()}>
      <span className={styles.icon}>
        <Icon size={26} aria-hidden="true" />
      </span>
      {t(title)}
    </button>
  );
}
