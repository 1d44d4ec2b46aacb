import type { KeyboardEvent, ReactNode } from 'react';
import { CountBadge } from './CountBadge';
import styles from './PillTabs.module.css';
import { sideways } from './sideways';

export type PillTabsProps<T extends string> = {
  tabs: readonly { id: T; label: string; icon?: ReactNode; count?: number }[];
  active: T;
  onSelect(id: T): void;
  /** A text for screen readers that says what the user filters by these tabs. */
  label: string;
};

/**
 * A row of tabs that filter the content below them. If the row is too narrow for them, it can be scrolled sideways. The arrow keys move
 * from tab to tab.
 */
export function PillTabs<T extends string>({ tabs, active, onSelect, label }: PillTabsProps<T>) {
  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const next = (tabs.findIndex(({ id }) => id === active) + step + tabs.length) % tabs.length;
    onSelect(tabs[next]!.id);
    (event.currentTarget.children[next] as HTMLElement | undefined)?.focus();
  }

  return (
    <div {...sideways} role="tablist" aria-label={label} className={styles.list} onKeyDown={onKeyDown}>
      {tabs.map(({ id, label: name, icon, count = 0 }) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === active}
          tabIndex={id === active ? 0 : -1}
          className={styles.tab}
          onClick={() => onSelect(id)}
        >
          {icon}
          {name}
          <CountBadge count={count} muted={id !== active} />
        </button>
      ))}
    </div>
  );
}
