import { useRef, useState } from 'react';
import { keepHandleLetters } from '../foundation/handle';
import { useT } from '../foundation/LocaleProvider';
import { TextField, type TextFieldProps } from '../ui';
import styles from './VaultGate.module.css';

/** A text field that removes characters which a handle cannot have, but not while an input method (such as Pinyin) is composing. */
export function QuorIdField({ value, onChange, ...rest }: TextFieldProps) {
  const t = useT();
  const isComposing = useRef(false);
  const [composed, setComposed] = useState<string | null>(null);
  /** The handle after invalid characters were removed from it. Until it changes, a hint says which characters are allowed. */
  const [remainder, setRemainder] = useState<string | null>(null);

  function take(text: string) {
    const handle = keepHandleLetters(text);
    setRemainder(handle === text.toLowerCase().replace(/^@/, '').trim() ? null : handle);
    onChange(handle);
  }

  function finish(text: string) {
    isComposing.current = false;
    setComposed(null);
    take(text);
  }

  const dropped = remainder === value && t('vault.quorIdLetters');
  return (
    <TextField
      autoCapitalize="none"
      autoCorrect="off"
      spellCheck={false}
      autoComplete="username"
      before={
        <span className={styles.at} aria-hidden="true">
          @
        </span>
      }
      {...rest}
      // If invalid characters were removed from the handle, show a hint and no error, because the remaining handle may be valid.
      hint={dropped ? <span role="status">{dropped}</span> : rest.hint}
      error={(!value && dropped) || rest.error}
      value={composed ?? value}
      onChange={(text) => (isComposing.current ? setComposed(text) : take(text))}
      onCompositionStart={() => {
        isComposing.current = true;
      }}
      onCompositionEnd={(event) => finish(event.currentTarget.value)}
      onBlur={(event) => isComposing.current && finish(event.currentTarget.value)}
    />
  );
}
