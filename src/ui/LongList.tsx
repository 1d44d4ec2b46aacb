import { type ReactNode, useEffect, useRef, useState } from 'react';
import { RowList } from './RowList';

/** Fills a phone's screen twice. */
const FIRST_ROWS = 20;
const MORE_ROWS = 40;
const AHEAD = '1000px 0px';

function scrollerOf(element: HTMLElement): HTMLElement | null {
  const { parentElement: parent } = element;
  return parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY) ? scrollerOf(parent) : parent;
}

type LongListProps<T> = { items: readonly T[]; children(item: T): ReactNode };

/** Draws the beginning of a list, and more as its end comes near: what moves to the top then costs the same in every list. */
export function LongList<T>({ items, children }: LongListProps<T>) {
  const [drawn, setDrawn] = useState(FIRST_ROWS);
  const end = useRef<HTMLLIElement>(null);
  const hasMore = drawn < items.length;

  useEffect(() => {
    if (!hasMore || !end.current) return;
    const drawMore = ([entry]: IntersectionObserverEntry[]) =>
      entry?.isIntersecting && setDrawn((count) => count + MORE_ROWS);
    const observer = new IntersectionObserver(drawMore, {
      root: scrollerOf(end.current),
      rootMargin: AHEAD,
    });
    observer.observe(end.current);
    return () => observer.disconnect();
    // Once more after every step, for a tall screen.
  }, [hasMore, drawn]);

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
