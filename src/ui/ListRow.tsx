import { createContext, type ReactNode, useContext } from 'react';
import { classes } from './classes';
import styles from './ListRow.module.css';
import { useLongPress } from './useLongPress';

export type ListRowProps = {
  avatar?: ReactNode;
  title: ReactNode;
  /** Small icons and tags after the row's title: muted, verified, group. */
  marks?: ReactNode;
  /** The row's second line of text. If it is too long, its end is cut off. */
  second?: ReactNode;
  /** The right end of the row, such as a time and a badge. Two elements in an array stand one above the other. */
  right?: ReactNode;
  onPress?(): void;
  /** Called after a long press, the right mouse button or the menu key. */
  onLongPress?(): void;
  /** Whether the row is checked. If this is set, the row is a checkbox for screen readers, but `right` has to draw the check mark. */
  checked?: boolean;
  /** Whether the page that this row opens is already open beside the list. */
  current?: boolean;
  /** Further buttons at the end of the row, which are pressed separately. */
  actions?: ReactNode;
  /** Whether the row is a pinned conversation, which has another background. */
  pinned?: boolean;
};

/** Whether a row is inside a `RowList`, which moves the keyboard focus between its rows. */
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
