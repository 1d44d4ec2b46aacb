import { type RefObject, useEffect, useRef, useState } from 'react';

type Slices = {
  first: number;
  more: number;
  /** More entries are drawn when the end of the list is less than this many px below the visible part. */
  ahead: number;
};

function scrollerOf(element: HTMLElement): HTMLElement | null {
  const { parentElement: parent } = element;
  return parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY) ? scrollerOf(parent) : parent;
}

/**
 * Draws a long list step by step. `drawn` says how many entries to draw now. While `hasMore` is true, an element with the ref `end` has to
 * follow the last entry: when the user scrolls near it, more entries are drawn.
 */
export function useSlices<E extends HTMLElement>(
  count: number,
  { first, more, ahead }: Slices,
): { drawn: number; hasMore: boolean; end: RefObject<E | null> } {
  const [drawn, setDrawn] = useState(first);
  const end = useRef<E>(null);
  const hasMore = drawn < count;

  useEffect(() => {
    if (!hasMore || !end.current) return;
    const drawMore = ([entry]: IntersectionObserverEntry[]) =>
      entry?.isIntersecting && setDrawn((count) => count + more);
    const observer = new IntersectionObserver(drawMore, {
      root: scrollerOf(end.current),
      rootMargin: `${ahead}px 0px`,
    });
    observer.observe(end.current);
    return () => observer.disconnect();
    // Observe the end of the list again after each step, because a tall screen may need more than one step to be filled.
  }, [hasMore, drawn, more, ahead]);

  return { drawn, hasMore, end };
}
