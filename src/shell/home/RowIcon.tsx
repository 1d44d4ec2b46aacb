import type { LucideIcon } from 'lucide-react';
import styles from './RowIcon.module.css';

/** In place of a picture, for rows that are no conversation. `waits` makes it stand out. */
export const RowIcon = ({ icon: Icon, waits }: { icon: LucideIcon; waits?: boolean }) => (
  <span className={styles.icon} data-waiting={waits || undefined}>
    <Icon size={22} aria-hidden="true" />
  </span>
);
