import type { ReactNode } from 'react';
import styles from './VaultGate.module.css';

type Props = {
  emoji: string;
  title: ReactNode;
  text?: ReactNode;
  /** An optional element that is shown at the right end of this card of the sign-in screen, such as a tag. */
  side?: ReactNode;
  tone?: 'success';
};

/** A card on the sign-in screen. It shows the account, or the file or code from which the account is restored. */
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
