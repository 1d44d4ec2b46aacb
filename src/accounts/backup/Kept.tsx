import styles from './backup.module.css';

type Props = { label: string; checked: boolean; onChange(checked: boolean): void };

/** The user says that the password is kept somewhere: nobody can bring it back. */
export const Kept = ({ label, checked, onChange }: Props) => (
  <label className={styles.kept}>
    <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
    {label}
  </label>
);
