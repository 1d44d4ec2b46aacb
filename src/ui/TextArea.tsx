import type { ComponentProps } from 'react';
import { classes } from './classes';
import { Field, type FieldProps } from './Field';
import styles from './TextArea.module.css';

export type TextAreaProps = FieldProps &
  Omit<ComponentProps<'textarea'>, keyof FieldProps | 'value' | 'onChange' | 'children' | 'rows'> & {
    value: string;
    onChange(value: string): void;
    minRows?: number;
    /** How many rows of text the field can show at most. If the text is longer, the field can be scrolled. */
    maxRows?: number;
  };

/** A text field that gets higher while the user types. */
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
        // An invisible copy of the text makes the field as high as the text needs. So the height does not have to be measured after each
        // key press.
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
