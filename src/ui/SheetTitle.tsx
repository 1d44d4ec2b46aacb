import type { ReactNode } from 'react';
import styles from './SheetTitle.module.css';

export type SheetTitleProps = {
  icon?: ReactNode;
  /** The icon says that all is well. */
  isGood?: boolean;
  /** The title, and perhaps a `Tag` behind it. */
  children: ReactNode;
};

/** Titles a sheet or dialog in more than a few words: it breaks where a plain one is cut off. */
export const SheetTitle = ({ icon, isGood, children }: SheetTitleProps) => (
  <span className={styles.title} data-good={isGood || undefined}>
    {icon}
    {children}
  </span>
);
