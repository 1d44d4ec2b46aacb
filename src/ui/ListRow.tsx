import { createContext, type ReactNode, useContext } from 'react';
import { classes } from './classes';
import styles from './ListRow.module.css';
import { useLongPress } from './useLongPress';

export type ListRowProps = {
  avatar?: ReactNode;
  title: ReactNode;
  /** Small icons and tags after the title: muted, verified, group. */
  marks?: ReactNode;
  /** One line, cut at the end. */
  second?: ReactNode;
  /** The time, and under it a badge: an array of two stands one above the other. */
  right?: ReactNode;
  onPress?(): void;
  /** Also the right mouse button and the menu key. */
  onLongPress?(): void;
  /** One of several to tick; the mark itself stands at the right. */
  checked?: boolean;
  /** What it leads to is open beside the list. */
  current?: boolean;
  /** Buttons of their own, beside the part that is pressed. */
  actions?: ReactNode;
  /** Raised a little, for pinned conversations. */
  pinned?: boolean;
};

/** Inside a RowList, which leads the keyboard to its rows. */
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
