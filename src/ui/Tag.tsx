import type { ReactNode } from 'react';
import styles from './Tag.module.css';

export type TagProps = { tone?: 'neutral' | 'accent' | 'success' | 'warning' | 'danger'; children: ReactNode };

/** A short coloured label, such as "Group", "Owner" or "@me". */
export const Tag = ({ tone = 'neutral', children }: TagProps) => (
  <span className={styles.tag} data-tone={tone}>
    {children}
  </span>
);
