import { ChevronRight } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { classes } from './classes';
import styles from './SettingsRow.module.css';
import { SwitchTrack } from './Switch';

export type SettingsRowProps = {
  icon?: ReactNode;
  title: ReactNode;
  text?: ReactNode;
  /** The current value of the setting, which is shown at the right end of the row. */
  value?: ReactNode;
  /**
   * Called when the user presses the row. By default, an arrow at the end of the row says that something opens. If the row does something
   * else, set `chevron` to false.
   */
  onPress?(): void;
  chevron?: boolean;
  /** For a row that opens and closes content below it: whether that content is open. */
  expanded?: boolean;
  /** Turns the whole row into a switch for the setting. The switch is on while `checked` is true. */
  toggle?: { checked: boolean; onChange(checked: boolean): void; disabled?: boolean };
  danger?: boolean;
  /** Content below the row, such as a text field or an explanation. */
  children?: ReactNode;
};

export function SettingsRow({
  icon,
  title,
  text,
  value,
  onPress,
  chevron = true,
  expanded,
  toggle,
  danger,
  children,
}: SettingsRowProps) {
  const id = useId();
  const content = (
    <>
      {icon && <span className={styles.icon}>{icon}</span>}
      <span className={styles.text}>
        <span id={id}>{title}</span>
        {text && (
          <span id={`${id}-text`} className={styles.second}>
            {text}
          </span>
        )}
      </span>
      {value && <span className={styles.value}>{value}</span>}
    </>
  );
  const main = classes(styles.main, danger && styles.danger);
  return (
    <div className={styles.row}>
      {toggle ? (
        <button
          type="button"
          role="switch"
          aria-checked={toggle.checked}
          aria-labelledby={id}
          aria-describedby={text ? `${id}-text` : undefined}
          disabled={toggle.disabled}
          className={main}
          onClick={() => toggle.onChange(!toggle.checked)}
        >
          {content}
          <SwitchTrack checked={toggle.checked} />
        </button>
      ) : onPress ? (
        <button type="button" className={main} aria-expanded={expanded} onClick={onPress}>
          {content}
          {chevron && !danger && <ChevronRight size={18} className={styles.chevron} aria-hidden="true" />}
        </button>
      ) : (
        <div className={main}>{content}</div>
      )}
      {children && <div className={styles.body}>{children}</div>}
    </div>
  );
}
