import { classes } from './classes';
import styles from './Spinner.module.css';

/**
 * A spinner, which shows that something is in progress. Screen readers read its `label`. Without a `label`, there has to be a text beside
 * the spinner that says what is in progress.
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
