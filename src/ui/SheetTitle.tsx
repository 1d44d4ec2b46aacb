import type { ReactNode } from 'react';
import styles from './SheetTitle.module.css';

export type SheetTitleProps = {
  icon?: ReactNode;
  /** Whether the title reports a success. Its icon is then green. */
  isGood?: boolean;
  /** The text of the title, with an optional `Tag` after it. */
  children: ReactNode;
};

/** A title for sheets and dialogs that continues on a second line if it is too long. An ordinary title would be cut off. */
export const SheetTitle = ({ icon, isGood, children }: SheetTitleProps) => (
  <span className={styles.title} data-good={isGood || undefined}>
    {icon}
    {children}
  </span>
);
