import type { ReactNode } from 'react';
import styles from './Checkbox.module.css';

export type CheckboxProps = { checked: boolean; onChange(checked: boolean): void; children: ReactNode };

/** A checkbox with which the user confirms something once. Use `Switch` for a setting that is on or off. */
export const Checkbox = ({ checked, onChange, children }: CheckboxProps) => (
  <label className={styles.checkbox}>
    <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
    <span>{children}</span>
  </label>
);
