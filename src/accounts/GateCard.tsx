import type { ReactNode } from 'react';
import styles from './VaultGate.module.css';

type Props = {
  emoji: string;
  title: ReactNode;
  text?: ReactNode;
  /** At its right end. */
  side?: ReactNode;
  tone?: 'success';
};

/** An account, or what is known of it so far. */
export const GateCard = ({ emoji, title, text, side, tone }: Props) => (
  <div className={styles.card} data-tone={tone}>
    <span className={styles.emoji} aria-hidden="true">
      {emoji}
    </span>
    <div className={styles.cardText}>
      <strong>{title}</strong>
      {text && <div>{text}</div>}
    </div>
    {side}
  </div>
);
