const SCROLL_ANIMATION_MS = 250;

/**
 * Jumps towards the target, and shows only the last part of the way, at most one screen, as an animation. The browser's own smooth
 * scrolling would miss its target when rows are added on the way.
 */
export function animateScroll(list: HTMLElement, scroll: () => void): void {
  const before = list.scrollTop;
  scroll();
  const stretch = Math.max(-list.clientHeight, Math.min(list.clientHeight, list.scrollTop - before));
  if (stretch && !matchMedia('(prefers-reduced-motion: reduce)').matches)
    list.firstElementChild?.animate(
      { transform: [`translateY(${stretch}px)`, 'none'] },
      { duration: SCROLL_ANIMATION_MS, easing: 'ease-out' },
    );
}
