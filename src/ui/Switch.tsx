import styles from './Switch.module.css';

export type SwitchProps = { checked: boolean; onChange(checked: boolean): void; label: string; disabled?: boolean };

/** On its own. In a list of settings, `SettingsRow` with `toggle` makes the whole row the switch. */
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
