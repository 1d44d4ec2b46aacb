import type { ReactNode } from 'react';
import { AboveLayers, classes } from '../ui';
import styles from './SmallWindow.module.css';
import { useMovable } from './useMovable';

type Props = {
  /** The title of the window, such as the name of the other person or the group. */
  label: string;
  expandLabel: string;
  onExpand(): void;
  /** CSS class with the window's position and size. */
  className?: string;
  children: ReactNode;
};

/** A call or meeting in a small window above the rest of the app. A tap anywhere but on its buttons opens it in full. */
export function SmallWindow({ label, expandLabel, onExpand, className, children }: Props) {
  const { style, handle } = useMovable();
  return (
    <AboveLayers>
      <section
        className={classes(styles.window, className)}
        style={style}
        aria-label={label}
        tabIndex={-1}
        // Clicking the small window of a call does not move the focus to it, so that the user can go on typing elsewhere.
        onMouseDown={(event) => event.preventDefault()}
      >
        <button
          type="button"
          className={styles.ground}
          aria-label={expandLabel}
          title={expandLabel}
          onClick={onExpand}
          {...handle}
        />
        {children}
      </section>
    </AboveLayers>
  );
}
