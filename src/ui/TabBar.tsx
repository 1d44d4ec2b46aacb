import type { ReactNode } from 'react';
import { CountBadge } from './CountBadge';
import styles from './TabBar.module.css';

export type TabBarProps<T extends string> = {
  /** `countLabel` is a text for screen readers that says what `count` counts, such as unread messages. */
  tabs: readonly { id: T; label: string; icon: ReactNode; count?: number; countLabel?: string }[];
  active: T;
  /** Called when the user presses a tab. If that tab is already open, the caller should scroll it up, or return to its first screen. */
  onSelect(id: T): void;
};

export function TabBar<T extends string>({ tabs, active, onSelect }: TabBarProps<T>) {
  return (
    <nav className={styles.bar}>
      {tabs.map(({ id, label, icon, count = 0, countLabel }) => (
        <button
          key={id}
          type="button"
          className={styles.tab}
          aria-current={id === active ? 'page' : undefined}
          onClick={() => onSelect(id)}
        >
          <span className={styles.icon}>
            {icon}
            <CountBadge count={count} label={countLabel} className={styles.badge} />
          </span>
          <span className={styles.label}>{label}</span>
        </button>
      ))}
    </nav>
  );
}
