import type { ButtonHTMLAttributes, ReactNode, Ref } from 'react';
import { classes } from './classes';
import styles from './IconButton.module.css';

export type IconButtonProps = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type' | 'aria-label' | 'title'> & {
  /** What it does: read aloud, and shown on hover. */
  label: string;
  /** Shown on hover instead, where there is more to say. */
  hint?: string;
  /** The icon, 22 px unless there is a reason. */
  children: ReactNode;
  variant?: 'plain' | 'filled' | 'primary' | 'danger';
  /** Set for a button that stays down, such as mute. */
  pressed?: boolean;
  ref?: Ref<HTMLButtonElement>;
};

export function IconButton({
  label,
  hint = label,
  variant = 'plain',
  pressed,
  className,
  children,
  ...rest
}: IconButtonProps) {
  return (
    <button
      {...rest}
      type="button"
      aria-label={label}
      title={hint}
      aria-pressed={pressed}
      className={classes(styles.button, styles[variant], className)}
    >
      {children}
    </button>
  );
}
