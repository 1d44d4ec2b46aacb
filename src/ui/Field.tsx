import { type ReactNode, useId } from 'react';
import { classes } from './classes';
import styles from './Field.module.css';

/** Properties that all fields for typing text have. */
export type FieldProps = {
  label: string;
  /** Shows the field's label only to screen readers. Use this where everybody else can see from the place of the field what it is for. */
  hideLabel?: boolean;
  /** A small button to the right of the field's label. */
  beside?: { label: ReactNode; onPress(): void };
  hint?: ReactNode;
  error?: ReactNode;
};

type Props = FieldProps & {
  valid?: boolean;
  className?: string;
  /** Draws the input element. It gets the attributes that connect it to the field's label, hint and error. */
  children(
    input: { id: string; className?: string; 'aria-invalid'?: true; 'aria-describedby'?: string },
    boxClassName?: string,
  ): ReactNode;
};

export function Field({ label, hideLabel, beside, hint, error, valid, className, children }: Props) {
  const id = useId();
  const below = error || hint;
  return (
    <div className={classes(styles.field, className)}>
      <div className={hideLabel ? 'visually-hidden' : styles.head}>
        <label htmlFor={id}>{label}</label>
        {beside && (
          <button type="button" onClick={beside.onPress}>
            {beside.label}
          </button>
        )}
      </div>
      {children(
        {
          id,
          className: styles.input,
          'aria-invalid': error ? true : undefined,
          'aria-describedby': below ? `${id}-below` : undefined,
        },
        classes(styles.box, error ? styles.wrong : valid && styles.valid),
      )}
      {below && (
        <div id={`${id}-below`} className={error ? styles.error : styles.hint} role={error ? 'alert' : undefined}>
          {below}
        </div>
      )}
    </div>
  );
}
