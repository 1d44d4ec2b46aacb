import type { ReactNode } from 'react';
import { classes } from '../ui';
import styles from './SmallWindow.module.css';

type Props = {
  /** Who is there. */
  label: string;
  expandLabel: string;
  onExpand(): void;
  /** Says where it lies and how large it is. */
  className?: string;
  children: ReactNode;
};

/** A call or meeting beside the chats, which stay in use. All of it that is no other button makes it large again. */
export function SmallWindow({ label, expandLabel, onExpand, className, children }: Props) {
  return (
    <section className={classes(styles.window, className)} aria-label={label}>
      <button type="button" className={styles.ground} aria-label={expandLabel} title={expandLabel} onClick={onExpand} />
      {children}
    </section>
  );
}
