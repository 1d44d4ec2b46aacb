import type { KeyboardEvent } from 'react';

/**
 * Arrow keys move the focus between the buttons of a sheet: up and down between lines, left and right within a line. Text fields use the
 * arrow keys themselves, and so do lists, which scroll.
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
  // If the sheet itself still has the focus, go to its first button.
  const next = at < 0 || key === 'ArrowRight' || key === 'ArrowLeft' ? ahead[0] : ahead.find(isOnOtherLine);
  if (!next) return;
  event.preventDefault();
  next.focus();
}
