import type { ReactNode } from 'react';
import { RowList } from './RowList';
import { useSlices } from './useSlices';

/** The first fill a phone's screen twice. */
const SLICES = { first: 20, more: 40, ahead: 1_000 };

type LongListProps<T> = { items: readonly T[]; children(item: T): ReactNode };

/** Draws the beginning of a list, and more as its end comes near: what moves to the top then costs the same in every list. */
export function LongList<T>({ items, children }: LongListProps<T>) {
  const { drawn, hasMore, end } = useSlices<HTMLLIElement>(items.length, SLICES);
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
