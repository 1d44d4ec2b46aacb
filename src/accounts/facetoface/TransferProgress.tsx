import type { ReactNode } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { ProgressBar } from '../../ui';
import styles from './facetoface.module.css';
import type { QuorSyncProgress } from './QuorSyncSession';

export function TransferProgress({ progress, children }: { progress: QuorSyncProgress; children?: ReactNode }) {
  const t = useT();
  const { percent, statusText } = progress;
  const status = t(statusText.key, statusText.params);
  return (
    <section className={styles.progress}>
      <p role="status">{status}</p>
      <strong>{percent}%</strong>
      <ProgressBar value={percent / 100} label={status} />
      {children && <p className={styles.figuresLine}>{children}</p>}
    </section>
  );
}
