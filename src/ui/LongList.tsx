import type { ReactNode } from 'react';
import { RowList } from './RowList';
import { useSlices } from './useSlices';

/**
 * How a long list is drawn in steps: `first` rows to begin with, and `more` rows whenever the last one is less than `ahead` px below the
 * visible part of the list.
 */
const LONG_LIST_LAZY_RENDERING_LIMITS = { first: 20, more: 40, ahead: 1_000 };

type LongListProps<T> = { items: readonly T[]; children(item: T): ReactNode };

/** A list that draws only its first rows, and more when the user scrolls near its end. So a long list appears as fast as a short one. */
export function LongList<T>({ items, children }: LongListProps<T>) {
  const { drawn, hasMore, end } = useSlices<HTMLLIElement>(items.length, LONG_LIST_LAZY_RENDERING_LIMITS);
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
