import { ArrowLeft } from 'lucide-react';
import { useT } from '../../foundation/LocaleProvider';
import { Button, Tag } from '../../ui';
import styles from './facetoface.module.css';

/** Shows whether this is the old or the new device, with a button back to that choice. */
export function ModeRow({ badge, onBack }: { badge: string; onBack?(): void }) {
  const t = useT();
  return (
    <div className={styles.modeRow}>
      {onBack && (
        <Button small icon={<ArrowLeft size={16} />} onClick={onBack}>
          {t('quorSync.back')}
        </Button>
      )}
      <Tag>{badge}</Tag>
    </div>
  );
}
