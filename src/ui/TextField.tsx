import type { ComponentProps, ReactNode } from 'react';
import { classes } from './classes';
import { Field, type FieldProps } from './Field';
import styles from './TextField.module.css';

export type TextFieldProps = FieldProps &
  Omit<ComponentProps<'input'>, keyof FieldProps | 'value' | 'onChange' | 'children'> & {
    value: string;
    onChange(value: string): void;
    /** Whether the app has checked what the user typed and found it correct. The field then gets a green border. */
    valid?: boolean;
    /** Shows the text in a monospaced font. Use this for codes and DIDs. */
    mono?: boolean;
    /** Content inside the field, before and after the typed text, such as an icon or a button. */
    before?: ReactNode;
    after?: ReactNode;
  };

export function TextField({
  label,
  hideLabel,
  beside,
  hint,
  error,
  valid,
  className,
  value,
  onChange,
  mono,
  before,
  after,
  ...rest
}: TextFieldProps) {
  return (
    <Field {...{ label, hideLabel, beside, hint, error, valid, className }}>
      {(input, boxClassName) => (
        <div className={boxClassName}>
          {before}
          <input
            type="text"
            dir="auto"
            {...rest}
            {...input}
            className={classes(input.className, mono && styles.mono)}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
          {after}
        </div>
      )}
    </Field>
  );
}
