import styles from './ProgressBar.module.css';

export type ProgressBarProps = {
  /** The progress, from 0 to 1. Undefined if it is not known. */
  value?: number;
  /** A text for screen readers that says what is in progress. */
  label: string;
};

export function ProgressBar({ value, label }: ProgressBarProps) {
  const share = value === undefined ? undefined : Math.min(1, Math.max(0, value));
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={share === undefined ? undefined : Math.round(share * 100)}
      className={styles.bar}
    >
      <span
        className={share === undefined ? styles.sweep : styles.fill}
        style={share === undefined ? undefined : { transform: `scaleX(${share})` }}
      />
    </div>
  );
}
