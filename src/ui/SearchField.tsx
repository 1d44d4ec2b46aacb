import { Search, X } from 'lucide-react';
import { useRef } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './SearchField.module.css';
import { TextField, type TextFieldProps } from './TextField';

export type SearchFieldProps = Pick<
  TextFieldProps,
  'value' | 'onChange' | 'autoFocus' | 'onClick' | 'onKeyDown' | 'className'
> & {
  /** What the user can search here. This text is also the placeholder of the field. */
  label: string;
};

/** A field for a search text. The first Escape clears the field, and only the next one closes the sheet or search around it. */
export function SearchField({ label, value, onChange, onKeyDown, ...rest }: SearchFieldProps) {
  const t = useT();
  const input = useRef<HTMLInputElement>(null);
  return (
    <TextField
      {...rest}
      ref={input}
      label={label}
      hideLabel
      placeholder={label}
      value={value}
      onChange={onChange}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        if (event.key !== 'Escape' || !value || event.nativeEvent.isComposing) return;
        event.preventDefault();
        onChange('');
      }}
      enterKeyHint="search"
      autoComplete="off"
      autoCapitalize="off"
      spellCheck={false}
      before={<Search size={18} className={styles.icon} aria-hidden="true" />}
      after={
        value && (
          <button
            type="button"
            className={styles.clear}
            aria-label={t('ui.clear')}
            onClick={() => {
              onChange('');
              input.current?.focus();
            }}
          >
            <X size={16} />
          </button>
        )
      }
    />
  );
}
