import { createContext, type ReactNode, useContext } from 'react';
import { classes } from './classes';
import styles from './ListRow.module.css';
import { useLongPress } from './useLongPress';

export type ListRowProps = {
  avatar?: ReactNode;
  title: ReactNode;
  /** Small icons and tags after the title: muted, verified, group. */
  marks?: ReactNode;
  /** A second line of text. If it is too long, its end is cut off. */
  second?: ReactNode;
  /** Shown at the right, such as a time and a badge. Two elements in an array stand one above the other. */
  right?: ReactNode;
  onPress?(): void;
  /** Called for a long press, the right mouse button and the menu key. */
  onLongPress?(): void;
  /** Makes the row a checkbox and says whether it is checked. The check mark itself has to be drawn by `right`. */
  checked?: boolean;
  /** Whether the page to which this row leads is open beside the list. */
  current?: boolean;
  /** Further buttons at the end of the row, which are pressed separately. */
  actions?: ReactNode;
  /** Gives the row another background, for pinned conversations. */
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
