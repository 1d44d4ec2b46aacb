import { type ReactNode, useLayoutEffect } from 'react';
import { createPortal } from 'react-dom';
import { useOverlayContext } from './useOverlayContext';

/** The element that had the focus before the user pressed F6 to reach the controls above open sheets, such as those of a call. */
let before: Element | null = null;

/**
 * Shows content that stays visible and usable while sheets, dialogs and full-screen layers open, such as the controls of a running call.
 * Only the lock screen covers it. Each part of the content is a `section` that can have the focus. The key F6 moves the focus to the next
 * section, or to the button with `data-first-stop` in it, and after the last section back to the page.
 */
export function AboveLayers({ children }: { children: ReactNode }) {
  const { aboveLayers: above } = useOverlayContext();
  useLayoutEffect(
    () => () => {
      if (above?.contains(document.activeElement)) returnFocus();
    },
    [above],
  );
  return above && createPortal(children, above);
}

function returnFocus() {
  if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
}

/**
 * Called for the key F6. Moves the focus to the next section that stays usable above open sheets, such as the controls of a call, and after
 * the last one back to the page. Returns false if there is no such section.
 */
export function goAboveLayers(above: Element): boolean {
  const sections = [...above.querySelectorAll('section')];
  const at = sections.findIndex((section) => section.contains(document.activeElement));
  const next = sections[at + 1];
  if (at < 0 && document.activeElement !== document.body) before = document.activeElement;
  if (next) (next.querySelector<HTMLElement>('[data-first-stop]') ?? next).focus({ preventScroll: true });
  else if (at >= 0) returnFocus();
  return sections.length > 0;
}
