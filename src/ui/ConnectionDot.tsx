import styles from './ConnectionDot.module.css';

export type ConnectionDotProps = {
  state: 'ok' | 'wait' | 'bad';
  /** The state of the connection in words. Screen readers read it, and it appears when the mouse is over the dot. */
  label: string;
};

export function ConnectionDot({ state, label }: ConnectionDotProps) {
  return <span role="img" aria-label={label} title={label} className={styles.dot} data-state={state} />;
}
