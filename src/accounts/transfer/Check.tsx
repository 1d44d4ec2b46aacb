/*
 * Draws a labelled checkbox whose state the parent holds: a click only reports the wanted value
 * through `onChange`.
 */
import type { ReactNode } from 'react';
import styles from './transfer.module.css';

type Props = { checked: boolean; onChange(checked: boolean): void; children: ReactNode };

export const Check = ({ checked, onChange, children }: Props) => (
  <label className={styles.check}>
    <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
    <span>{children}</span>
  </label>
);
