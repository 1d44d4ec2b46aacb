import styles from './Switch.module.css';

export type SwitchProps = { checked: boolean; onChange(checked: boolean): void; label: string; disabled?: boolean };

/**
 * A switch without a row around it. In a list of settings, use `SettingsRow` with `toggle` instead, which turns the whole row into a
 * switch.
 */
export const Switch = ({ checked, onChange, label, disabled }: SwitchProps) => (
  <button
    type="button"
    role="switch"
    aria-checked={checked}
    aria-label={label}
    disabled={disabled}
    className={styles.button}
    onClick={() => onChange(!checked)}
  >
    <SwitchTrack checked={checked} />
  </button>
);

export const SwitchTrack = ({ checked }: { checked: boolean }) => (
  <span className={styles.track} data-checked={checked || undefined} aria-hidden="true" />
);
