import { classes } from './classes';
import styles from './Spinner.module.css';

/**
 * Shows that something is in progress. Screen readers read the `label`; without one, a text beside the spinner has to say what is going on.
 */
export function Spinner({ size = 24, label, className }: { size?: number; label?: string; className?: string }) {
  return (
    <span
      className={classes(styles.spinner, className)}
      style={{ width: size, height: size }}
      role={label ? 'status' : undefined}
    >
      {label && <span className="visually-hidden">{label}</span>}
    </span>
  );
}
