import type { LucideIcon } from 'lucide-react';
import styles from './RowIcon.module.css';

/**
 * An icon for rows that are neither chats nor contacts, in place of a contact's picture. `waits` highlights it, because something waits for
 * the user.
 */
export const RowIcon = ({ icon: Icon, waits }: { icon: LucideIcon; waits?: boolean }) => (
  <span className={styles.icon} data-waiting={waits || undefined}>
    <Icon size={22} aria-hidden="true" />
  </span>
);
