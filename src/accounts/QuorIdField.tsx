import { useRef, useState } from 'react';
import { keepHandleLetters } from '../foundation/handle';
import { useT } from '../foundation/LocaleProvider';
import { TextField, type TextFieldProps } from '../ui';
import styles from './VaultGate.module.css';

/** Takes what a handle may consist of. What an input method is composing stays as it is until it is done. */
export function QuorIdField({ value, onChange, ...rest }: TextFieldProps) {
  const t = useT();
  const isComposing = useRef(false);
  const [composed, setComposed] = useState<string | null>(null);
  /** What was left when letters were dropped: once it is another handle, that is no news any more. */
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
      // What is left may be as good as any.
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
