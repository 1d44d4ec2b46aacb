import styles from './CountBadge.module.css';
import { classes } from './classes';

export type CountBadgeProps = {
  count: number;
  /** Draws the badge in grey instead of the usual colour, for a muted conversation. */
  muted?: boolean;
  /** A text for screen readers that says what is counted, such as "3 unread". Without this text, they read only the number. */
  label?: string;
  className?: string;
};

/**
 * A number in a coloured circle, such as that of unread messages. It is hidden if the number is zero, and shows "99+" if the number is
 * greater than 99.
 */
export function CountBadge({ count, muted, label, className }: CountBadgeProps) {
  if (count <= 0) return null;
  return (
    <span className={classes(styles.badge, muted && styles.muted, className)}>
      <span aria-hidden={label ? true : undefined}>{count > 99 ? '99+' : count}</span>
      {label && <span className="visually-hidden">{label}</span>}
    </span>
  );
}
