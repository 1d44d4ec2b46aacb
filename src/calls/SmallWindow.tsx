import type { ReactNode } from 'react';
import { AboveLayers, classes } from '../ui';
import styles from './SmallWindow.module.css';
import { useMovable } from './useMovable';

type Props = {
  /** Who is there. */
  label: string;
  expandLabel: string;
  onExpand(): void;
  /** Says where it lies and how large it is. */
  className?: string;
  children: ReactNode;
};

/** A call or meeting beside whatever else is in use. All of it that is no other button makes it large again. */
export function SmallWindow({ label, expandLabel, onExpand, className, children }: Props) {
  const { style, handle } = useMovable();
  return (
    <AboveLayers>
      <section
        className={classes(styles.window, className)}
        style={style}
        aria-label={label}
        tabIndex={-1}
        // Whoever is typing goes on.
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
