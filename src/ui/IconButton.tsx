import type { ButtonHTMLAttributes, ReactNode, Ref } from 'react';
import { classes } from './classes';
import styles from './IconButton.module.css';

export type IconButtonProps = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type' | 'aria-label' | 'title'> & {
  /** What the button does. Screen readers read this text, and it appears when the mouse is over the button. */
  label: string;
  /** A longer explanation that appears instead of the label when the mouse is over the button. */
  hint?: string;
  /** The button's icon, usually 22 px wide. */
  children: ReactNode;
  variant?: 'plain' | 'filled' | 'primary' | 'danger';
  /** For a button that stays pressed until the next press, such as "mute": whether it is pressed now. */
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
