import { type ReactNode, useLayoutEffect } from 'react';
import { createPortal } from 'react-dom';
import { useOverlayContext } from './useOverlayContext';

/** Where the focus was before F6 took it there. */
let before: Element | null = null;

/**
 * Holds what stays in sight and in use whatever opens, such as a call that goes on: above every sheet, dialog and
 * full-screen layer, and below the lock. Each stands in a `section` that can have the focus. F6 leads from one to the
 * next, and back: to the button with `data-first-stop`, or else to the section itself.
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

/** True when there was somewhere to go. */
export function goAboveLayers(above: Element): boolean {
  const sections = [...above.querySelectorAll('section')];
  const at = sections.findIndex((section) => section.contains(document.activeElement));
  const next = sections[at + 1];
  if (at < 0 && document.activeElement !== document.body) before = document.activeElement;
  if (next) (next.querySelector<HTMLElement>('[data-first-stop]') ?? next).focus({ preventScroll: true });
  else if (at >= 0) returnFocus();
  return sections.length > 0;
}
