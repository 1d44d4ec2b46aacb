import { createContext, type ReactNode, useContext } from 'react';
import { classes } from './classes';
import styles from './ListRow.module.css';
import { useLongPress } from './useLongPress';

export type ListRowProps = {
  avatar?: ReactNode;
  title: ReactNode;
  /** Small icons and tags after the row's title, which say for example that a chat is muted or that a contact is verified. */
  marks?: ReactNode;
  /** The row's second line of text. If it is too long, its end is cut off. */
  second?: ReactNode;
  /**
   * What stands at the right end of the row, such as a time and a badge. If this is an array of two elements, they stand one above the
   * other.
   */
  right?: ReactNode;
  onPress?(): void;
  /** Called when the user opens the row's menu: by a long press, the right mouse button or the menu key. */
  onLongPress?(): void;
  /**
   * Whether the row is checked. If this is true or false, screen readers announce the row as a checkbox. The visible check mark has to be
   * passed as `right`.
   */
  checked?: boolean;
  /** Whether the page that this row opens is open at the moment, beside the list. */
  current?: boolean;
  /** Buttons at the end of the row, which do something else than the row itself. */
  actions?: ReactNode;
  /** Whether the row is a pinned conversation. Its background then has another colour. */
  pinned?: boolean;
};

/** Whether a row is inside a `RowList`, in which the arrow keys move the focus from row to row. */
export const RowListContext = createContext(false);

export function ListRow({
  avatar,
  title,
  marks,
  second,
  right,
  onPress,
  onLongPress,
  checked,
  current,
  actions,
  pinned,
}: ListRowProps) {
  const longPress = useLongPress(onLongPress);
  const isInList = useContext(RowListContext);
  const content = (
    <>
      {avatar}
      <span className={styles.text}>
        <span className={styles.first}>
          <span className={styles.title}>{title}</span>
          {marks && <span className={styles.marks}>{marks}</span>}
        </span>
        {second && <span className={styles.second}>{second}</span>}
      </span>
      {right && <span className={styles.right}>{right}</span>}
    </>
  );
  return (
    <div className={classes(styles.row, pinned && styles.pinned, current && styles.current)}>
      {onPress || onLongPress ? (
        <button
          type="button"
          className={styles.main}
          {...(checked !== undefined && { role: 'checkbox', 'aria-checked': checked })}
          aria-current={current}
          data-row=""
          tabIndex={isInList ? -1 : undefined}
          onClick={onPress}
          {...longPress}
        >
          {content}
        </button>
      ) : (
        <div className={styles.main}>{content}</div>
      )}
      {actions && <div className={styles.actions}>{actions}</div>}
    </div>
  );
}
