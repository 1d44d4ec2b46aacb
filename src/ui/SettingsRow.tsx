import { ChevronRight } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { classes } from './classes';
import styles from './SettingsRow.module.css';
import { SwitchTrack } from './Switch';

export type SettingsRowProps = {
  icon?: ReactNode;
  title: ReactNode;
  text?: ReactNode;
  /** The present choice, at the right. */
  value?: ReactNode;
  /** Opens something, and the row then ends in a chevron; or does something, with `chevron` false. */
  onPress?(): void;
  chevron?: boolean;
  /** What a press opens stands under the row: whether it is there. */
  expanded?: boolean;
  /** The whole row is a switch. */
  toggle?: { checked: boolean; onChange(checked: boolean): void; disabled?: boolean };
  danger?: boolean;
  /** A body under the row: a chooser, a field, an explanation. */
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
