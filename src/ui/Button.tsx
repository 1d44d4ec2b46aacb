import type { ButtonHTMLAttributes, ReactNode, Ref } from 'react';
import styles from './Button.module.css';
import { classes } from './classes';
import { Spinner } from './Spinner';

export type ButtonProps = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type'> & {
  /** The kind of button. Use `primary` only once per screen, and `danger` for actions that cannot be undone. */
  variant?: 'primary' | 'plain' | 'danger';
  /** Makes the button as wide as the element around it. */
  wide?: boolean;
  small?: boolean;
  icon?: ReactNode;
  /**
   * While the button's action is running: a text that says so, such as "Saving…". While there is such a text, the button ignores presses.
   */
  busy?: string | false | null;
  submit?: boolean;
  ref?: Ref<HTMLButtonElement>;
};

export function Button({
  variant = 'plain',
  wide,
  small,
  icon,
  busy,
  submit,
  onClick,
  className,
  children,
  ...rest
}: ButtonProps) {
  // While its action is running, the button ignores presses, but is not `disabled`, because it would then lose the keyboard focus.
  return (
    <button
      {...rest}
      type={submit && !busy ? 'submit' : 'button'}
      onClick={busy ? undefined : onClick}
      aria-disabled={busy ? true : undefined}
      className={classes(styles.button, styles[variant], wide && styles.wide, small && styles.small, className)}
    >
      {busy ? <Spinner size={18} /> : icon}
      {busy || children}
    </button>
  );
}
