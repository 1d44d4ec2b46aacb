import type { ReactNode } from 'react';
import styles from './Checkbox.module.css';

export type CheckboxProps = { checked: boolean; onChange(checked: boolean): void; children: ReactNode };

/** The user confirms something by this. Whatever is on or off from then on is a `Switch`. */
export const Checkbox = ({ checked, onChange, children }: CheckboxProps) => (
  <label className={styles.checkbox}>
    <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
    <span>{children}</span>
  </label>
);
