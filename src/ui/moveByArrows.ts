import type { KeyboardEvent } from 'react';

/**
 * Lets the arrow keys move the focus between the buttons of a sheet: up and down from line to line, left and right within a line. Text
 * fields and scrolling lists keep the arrow keys for themselves.
 */
export function moveByArrows(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget } = event;
  const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[key];
  if (!step || event.defaultPrevented || !(target instanceof HTMLElement)) return;
  if (target.matches('input, textarea, select, [role=radio], ol, ul')) return;
  const stops = [...currentTarget.querySelectorAll<HTMLElement>('button:not(:disabled, header *), a')];
  const at = stops.indexOf(target);
  const line = target.getBoundingClientRect();
  const isOnOtherLine = (stop: HTMLElement) => {
    const { top, bottom } = stop.getBoundingClientRect();
    return top >= line.bottom || bottom <= line.top;
  };
  const ahead = step > 0 ? stops.slice(at + 1) : stops.slice(0, Math.max(at, 0)).reverse();
  // If the sheet itself has the focus and none of its buttons, go to the first button.
  const next = at < 0 || key === 'ArrowRight' || key === 'ArrowLeft' ? ahead[0] : ahead.find(isOnOtherLine);
  if (!next) return;
  event.preventDefault();
  next.focus();
}
