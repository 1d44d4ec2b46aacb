import type { ComponentProps } from 'react';
import { classes } from './classes';
import { Field, type FieldProps } from './Field';
import styles from './TextArea.module.css';

export type TextAreaProps = FieldProps &
  Omit<ComponentProps<'textarea'>, keyof FieldProps | 'value' | 'onChange' | 'children' | 'rows'> & {
    value: string;
    onChange(value: string): void;
    minRows?: number;
    /** The largest height of the field, in rows of text. If the text is longer, the field scrolls. */
    maxRows?: number;
  };

/** A text field that grows with its text. */
export function TextArea({
  label,
  hideLabel,
  beside,
  hint,
  error,
  className,
  value,
  onChange,
  minRows = 1,
  maxRows = 8,
  ...rest
}: TextAreaProps) {
  return (
    <Field {...{ label, hideLabel, beside, hint, error, className }}>
      {(input, boxClassName) => (
        // An invisible copy of the text in the same grid cell sets the height, so that it need not be measured after each key press.
        <div
          className={classes(boxClassName, styles.grow)}
          data-copy={`${value || rest.placeholder || ''} `}
          style={{ '--min-rows': minRows, '--max-rows': maxRows } as object}
        >
          <textarea
            dir="auto"
            {...rest}
            {...input}
            rows={1}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
        </div>
      )}
    </Field>
  );
}
