import type { ReactNode } from 'react';
import styles from './SheetTitle.module.css';

export type SheetTitleProps = {
  icon?: ReactNode;
  /** Whether the title is good news. Its icon is then green. */
  isGood?: boolean;
  /** The title, and optionally a `Tag` after it. */
  children: ReactNode;
};

/** A title for sheets and dialogs that wraps if it is too long. A plain title is cut off. */
export const SheetTitle = ({ icon, isGood, children }: SheetTitleProps) => (
  <span className={styles.title} data-good={isGood || undefined}>
    {icon}
    {children}
  </span>
);
