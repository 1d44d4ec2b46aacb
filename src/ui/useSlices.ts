import { type RefObject, useEffect, useRef, useState } from 'react';

type Slices = {
  first: number;
  more: number;
  /** More entries are drawn when the user has scrolled so far that the end of the list is less than this many px below the visible part. */
  ahead: number;
};

function scrollerOf(element: HTMLElement): HTMLElement | null {
  const { parentElement: parent } = element;
  return parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY) ? scrollerOf(parent) : parent;
}

/**
 * For a long list that is drawn step by step. `drawn` says how many entries to draw now. While `hasMore` is true, the caller has to put an
 * element with the ref `end` after the last entry. When the user scrolls near that element, more entries are drawn.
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
    // Observe the end of the list again each time more entries were drawn, because a tall screen may still have room for more.
  }, [hasMore, drawn, more, ahead]);

  return { drawn, hasMore, end };
}
