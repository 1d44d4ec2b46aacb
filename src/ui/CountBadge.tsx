import styles from './CountBadge.module.css';
import { classes } from './classes';

export type CountBadgeProps = {
  count: number;
  /** Draws the badge in grey, for a muted conversation. */
  muted?: boolean;
  /** Says what is counted, for screen readers: "3 unread". Without it, they read only the number. */
  label?: string;
  className?: string;
};

/** A number on a coloured badge. The badge is hidden if the number is zero, and shows "99+" for numbers above 99. */
export function CountBadge({ count, muted, label, className }: CountBadgeProps) {
  if (count <= 0) return null;
  return (
    <span className={classes(styles.badge, muted && styles.muted, className)}>
      <span aria-hidden={label ? true : undefined}>{count > 99 ? '99+' : count}</span>
      {label && <span className="visually-hidden">{label}</span>}
    </span>
  );
}
