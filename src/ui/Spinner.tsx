import { classes } from './classes';
import styles from './Spinner.module.css';

/** With a `label` it speaks for itself; without one the text beside it says what is going on. */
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
