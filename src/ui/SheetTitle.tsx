import type { ReactNode } from 'react';
import styles from './SheetTitle.module.css';

export type SheetTitleProps = {
  icon?: ReactNode;
  /** Draws the icon in green, because all is well. */
  isGood?: boolean;
  /** The title, and optionally a `Tag` after it. */
  children: ReactNode;
};

/** A long title for a sheet or dialog. It wraps, while a plain title is cut off. */
export const SheetTitle = ({ icon, isGood, children }: SheetTitleProps) => (
  <span className={styles.title} data-good={isGood || undefined}>
    {icon}
    {children}
  </span>
);
