import styles from './Toast.module.css';

export type ToastProps = {
  /** The text of the toast. While it is null, the toast is hidden. */
  text: string | null;
  /** A button in the toast. A tap anywhere on the toast does the same. */
  action?: { label: string; onPress(): void };
};

/**
 * A short notice that appears at the top of the app for a moment, or at the bottom while a small call window is open. Only the privacy
 * shield covers it, which hides the app while the user is in another app.
 */
export function Toast({ text, action }: ToastProps) {
  if (!text) return null;
  return (
    <div className={styles.place}>
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the button inside is there for the keyboard */}
      <div role="alert" className={styles.toast} onClick={action?.onPress} data-action={action ? true : undefined}>
        <span className={styles.text}>{text}</span>
        {action && (
          <button
            type="button"
            className={styles.action}
            onClick={(event) => {
              event.stopPropagation();
              action.onPress();
            }}
          >
            {action.label}
          </button>
        )}
      </div>
    </div>
  );
}
