const GLIDE_MS = 250;

/**
 * Scrolls at once, and lets the eye follow over the last stretch: from far away the whole way would be a blur. The browser's own
 * smooth scrolling loses its goal when rows are drawn on the way.
 */
export function glide(list: HTMLElement, scroll: () => void): void {
  const before = list.scrollTop;
  scroll();
  const stretch = Math.max(-list.clientHeight, Math.min(list.clientHeight, list.scrollTop - before));
  if (stretch && !matchMedia('(prefers-reduced-motion: reduce)').matches)
    list.firstElementChild?.animate(
      { transform: [`translateY(${stretch}px)`, 'none'] },
      { duration: GLIDE_MS, easing: 'ease-out' },
    );
}
