import { type RefObject, useEffect, useRef, useState } from 'react';

type Slices = {
  first: number;
  more: number;
  /** How far below what is seen the end may lie when more is drawn, in px. */
  ahead: number;
};

function scrollerOf(element: HTMLElement): HTMLElement | null {
  const { parentElement: parent } = element;
  return parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY) ? scrollerOf(parent) : parent;
}

/**
 * Draws long lists bit by bit: says how many entries to draw now, and more as `end` comes near, which stands behind the
 * last one while there are more.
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
    // Once more after every step, for a tall screen.
  }, [hasMore, drawn, more, ahead]);

  return { drawn, hasMore, end };
}
