import type { ReactNode } from 'react';
import { RowList } from './RowList';
import { useSlices } from './useSlices';

/**
 * How many rows are drawn at first, and how many more in each further step. A step begins when the last row is less than `ahead` px below
 * the visible part.
 */
const LONG_LIST_DRAWING_STEPS = { first: 20, more: 40, ahead: 1_000 };

type LongListProps<T> = { items: readonly T[]; children(item: T): ReactNode };

/** Draws the beginning of a list, and more rows as the user scrolls near its end. So long lists are as fast as short ones. */
export function LongList<T>({ items, children }: LongListProps<T>) {
  const { drawn, hasMore, end } = useSlices<HTMLLIElement>(items.length, LONG_LIST_DRAWING_STEPS);
  if (!items.length) return null;
  return (
    <RowList>
      <ul>
        {items.slice(0, drawn).map(children)}
        {hasMore && <li ref={end} aria-hidden="true" />}
      </ul>
    </RowList>
  );
}
