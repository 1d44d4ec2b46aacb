import type { ReactNode } from 'react';
import styles from './Tag.module.css';

export type TagProps = { tone?: 'neutral' | 'accent' | 'success' | 'warning' | 'danger'; children: ReactNode };

/** A word that marks something: "Group", "Owner", "@me". */
export const Tag = ({ tone = 'neutral', children }: TagProps) => (
  <span className={styles.tag} data-tone={tone}>
    {children}
  </span>
);
