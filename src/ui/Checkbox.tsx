import type { ReactNode } from 'react';
import styles from './Checkbox.module.css';

export type CheckboxProps = { checked: boolean; onChange(checked: boolean): void; children: ReactNode };

/** A checkbox by which the user agrees to something once. For a setting that can be on or off, use `Switch`. */
export const Checkbox = ({ checked, onChange, children }: CheckboxProps) => (
  <label className={styles.checkbox}>
    <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
    <span>{children}</span>
  </label>
);
