/*
 * Lays out a card as an icon beside a column with the title, the content and at most one button.
 * Neither component keeps state: the caller passes `action` to show the button, or undefined to
 * leave it out.
 */
import type { ReactNode } from 'react';
import styles from './CardFrame.module.css';

type Props = { icon: ReactNode; title: ReactNode; children?: ReactNode; action?: { label: string; onPress(): void } };

/** The layout that all cards in message bubbles share, such as locations and contact cards. */
export const CardFrame = ({ icon, title, children, action }: Props) => (
  <div className={styles.card}>
    <span className={styles.icon} aria-hidden="true">
      {icon}
    </span>
    <div className={styles.text}>
      <strong className={styles.title} dir="auto">
        {title}
      </strong>
      {children}
      {action && (
        <button type="button" className={styles.action} tabIndex={-1} onClick={action.onPress}>
          {action.label}
        </button>
      )}
    </div>
  </div>
);

/**
 * React would write false as `data-code="false"`, which a `[data-code]` selector still matches, so
 * `|| undefined` drops the attribute.
 */
export const CardLine = ({ code, children }: { code?: boolean; children: ReactNode }) => (
  <span className={styles.line} data-code={code || undefined}>
    {children}
  </span>
);
