import type { ComponentProps } from 'react';
import { Field, type FieldProps } from './Field';
import styles from './PinField.module.css';

export type PinFieldProps = Omit<FieldProps, 'beside'> &
  Pick<ComponentProps<'input'>, 'autoFocus' | 'disabled' | 'ref' | 'onKeyDown'> & {
    value: string;
    /** Called after each change of the field, with the whole PIN: digits only, and never more than `length`. */
    onChange(pin: string): void;
    length?: number;
    /** Called when the user has typed the last digit of the PIN. */
    onComplete?(pin: string): void;
  };

/** A field for a PIN. It hides the typed digits, and shows a box for each of them. */
export function PinField({
  label,
  hideLabel,
  hint,
  error,
  value,
  onChange,
  length = 6,
  onComplete,
  ...rest
}: PinFieldProps) {
  function type(text: string) {
    // Chinese keyboards may type full-width digits, so convert them to ordinary ones.
    const pin = text.normalize('NFKC').replace(/\D/g, '').slice(0, length);
    if (pin === value) return;
    onChange(pin);
    if (pin.length === length) onComplete?.(pin);
  }
  return (
    <Field {...{ label, hideLabel, hint, error }} className={styles.field}>
      {(input) => (
        <div className={styles.places} data-wrong={error ? true : undefined}>
          <input
            {...rest}
            {...input}
            type="password"
            inputMode="numeric"
            autoComplete="off"
            className={styles.input}
            value={value}
            onChange={(event) => type(event.target.value)}
          />
          {Array.from({ length }, (_, place) => (
            <span
              key={place}
              data-filled={place < value.length || undefined}
              data-next={place === value.length || undefined}
            />
          ))}
        </div>
      )}
    </Field>
  );
}
