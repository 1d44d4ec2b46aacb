import type { ButtonHTMLAttributes, ReactNode, Ref } from 'react';
import styles from './Button.module.css';
import { classes } from './classes';
import { Spinner } from './Spinner';

export type ButtonProps = Omit<ButtonHTMLAttributes<HTMLButtonElement>, 'type'> & {
  /** `primary` once per screen, `danger` for what cannot be undone. */
  variant?: 'primary' | 'plain' | 'danger';
  /** As wide as its container. */
  wide?: boolean;
  small?: boolean;
  icon?: ReactNode;
  /** What the button is doing right now. It stays in place and cannot be pressed. */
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
  // A busy button is not `disabled`: that would throw the keyboard's focus out of the layer.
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
