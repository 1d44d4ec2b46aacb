import { FileText, Film } from 'lucide-react';
import { StorageQuota } from '../../device/storageQuota';
import { useT } from '../../foundation/LocaleProvider';
import type { AnyMedia } from '../../protocol/media';
import { Spinner } from '../../ui';
import styles from './FileCard.module.css';
import { useSaveMedia } from './useSaveMedia';

export type BubbleProps = {
  media: AnyMedia;
  /**
   * How much of the user's own file has been uploaded, or why that failed. Null when the upload is complete, and for files from other
   * people.
   */
  note: string | null;
};

/** A file that cannot be shown in the chat. A click downloads it and saves it on the device. */
export function FileCard({ media, note }: BubbleProps) {
  const t = useT();
  const { isSaving, problem, save } = useSaveMedia(media);
  const Icon = media.mime.startsWith('video/') ? Film : FileText;
  const state = note ?? t(isSaving ? 'media.downloading' : 'media.tapDownload');
  return (
    <button type="button" className={styles.card} tabIndex={-1} aria-busy={isSaving} onClick={save}>
      <span className={styles.icon}>{isSaving ? <Spinner size={20} /> : <Icon size={22} aria-hidden="true" />}</span>
      <span className={styles.text}>
        <span className={styles.name} dir="auto">
          {media.name || t('media.file')}
        </span>
        <span className={styles.second}>
          {StorageQuota.formatBytes(media.size)} · {state}
        </span>
        {problem && (
          <span className={styles.problem} role="alert">
            {problem}
          </span>
        )}
      </span>
    </button>
  );
}
