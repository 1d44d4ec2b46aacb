import type { ButtonHTMLAttributes, ReactNode, Ref } from 'react';
import { classes } from './classes';
import styles from './IconButton.module.css';

export type IconButtonProps = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type' | 'aria-label' | 'title'> & {
  /** What the button does, for screen readers and on hover. */
  label: string;
  /** A longer explanation, which is shown on hover instead of the label. */
  hint?: string;
  /** The button's icon, usually 22 px wide. */
  children: ReactNode;
  variant?: 'plain' | 'filled' | 'primary' | 'danger';
  /** Whether the button is pressed, if it stays pressed until the next press, such as mute. */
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
