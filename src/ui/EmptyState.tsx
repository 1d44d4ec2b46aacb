import type { ReactNode } from 'react';
import styles from './EmptyState.module.css';

export type EmptyStateProps = {
  icon?: ReactNode;
  title: ReactNode;
  text?: ReactNode;
  /** One or two buttons with which the user can fill the empty screen, for example by adding a friend. */
  children?: ReactNode;
};

export const EmptyState = ({ icon, title, text, children }: EmptyStateProps) => (
  <div className={styles.empty}>
    {icon && (
      <span className={styles.icon} aria-hidden="true">
        {icon}
      </span>
    )}
    <p className={styles.title}>{title}</p>
    {text && <div className={styles.text}>{text}</div>}
    {children && <div className={styles.actions}>{children}</div>}
  </div>
);
