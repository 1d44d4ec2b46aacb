import styles from './CountBadge.module.css';
import { classes } from './classes';

export type CountBadgeProps = {
  count: number;
  /** Grey, for a muted conversation. */
  muted?: boolean;
  /** What is counted, for screen readers: "3 unread". Without it the bare number is read. */
  label?: string;
  className?: string;
};

/** Nothing at zero, "99+" past 99. */
export function CountBadge({ count, muted, label, className }: CountBadgeProps) {
  if (count <= 0) return null;
  return (
    <span className={classes(styles.badge, muted && styles.muted, className)}>
      <span aria-hidden={label ? true : undefined}>{count > 99 ? '99+' : count}</span>
      {label && <span className="visually-hidden">{label}</span>}
    </span>
  );
}
