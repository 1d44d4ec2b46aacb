import { type KeyboardEvent, type ReactNode, useRef } from 'react';
import styles from './SegmentedControl.module.css';

export type SegmentedControlProps<T extends string> = {
  /**
   * The options from which the user can choose. If any option has a hint, the options stand one below the other instead of side by side.
   */
  options: readonly { value: T; label: ReactNode; hint?: ReactNode }[];
  value: T;
  onChange(value: T): void;
  /** A text for screen readers that says what the user chooses here. */
  label: string;
};

/** A row of buttons from which the user chooses one of a few short options. The arrow keys move from option to option. */
export function SegmentedControl<T extends string>({ options, value, onChange, label }: SegmentedControlProps<T>) {
  const group = useRef<HTMLDivElement>(null);

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const at = options.findIndex((option) => option.value === value);
    const next = (at + step + options.length) % options.length;
    const option = options[next];
    if (!option) return;
    onChange(option.value);
    (group.current?.children[next] as HTMLElement | undefined)?.focus();
  }

  return (
    <div
      ref={group}
      role="radiogroup"
      aria-label={label}
      className={styles.group}
      data-stacked={options.some(({ hint }) => hint) || undefined}
      onKeyDown={onKeyDown}
    >
      {options.map((option) => (
        // biome-ignore lint/a11y/useSemanticElements: a button looks the same in every browser
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={option.value === value ? 0 : -1}
          className={styles.option}
          onClick={() => onChange(option.value)}
        >
          {option.label}
          {option.hint && <small>{option.hint}</small>}
        </button>
      ))}
    </div>
  );
}
