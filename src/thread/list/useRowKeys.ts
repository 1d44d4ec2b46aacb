import { type KeyboardEvent, type RefObject, useCallback } from 'react';
import { flushSync } from 'react-dom';
import { animateScroll } from './animateScroll';

/** Page Up and Page Down scroll a little less than the visible height, so that one or two lines stay in view. */
const PAGE_KEY_SCROLL_RATIO = 0.875;

type Options = {
  scroller: RefObject<HTMLElement | null>;
  /** Runs when Enter or Space is pressed on a focused row. */
  press(row: HTMLElement): void;
  drawAround(index: number): void;
  drawNewest(): void;
};

const rowsOf = (scroller: HTMLElement) => [...scroller.querySelectorAll<HTMLElement>('[data-msg-id][tabindex]')];
const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('a, button, summary, input:enabled')];

/**
 * Keys in the message list: Tab reaches the list as a whole, the up and down arrows go through the messages, left and right through the
 * buttons and links of one.
 */
export function useRowKeys({ scroller, press, drawAround, drawNewest }: Options) {
  return useCallback(
    (event: KeyboardEvent) => {
      const list = scroller.current;
      const { target, key } = event;
      if (!list || !(target instanceof HTMLElement) || !list.contains(target)) return;
      if (event.altKey || event.ctrlKey || event.metaKey) return;
      // Ignores repeated events while the Enter key is held down.
      if (key === 'Enter' && event.repeat) return event.preventDefault();
      const row = target.closest<HTMLElement>('[data-msg-id]');

      const focus = (element: HTMLElement | undefined) => {
        event.preventDefault();
        element?.focus({ preventScroll: true });
        element?.scrollIntoView({ block: 'nearest' });
      };
      if (key === 'ArrowUp' || key === 'ArrowDown') {
        const rows = rowsOf(list);
        const { bottom } = list.getBoundingClientRect();
        const lastSeen = rows.findLast((one) => one.getBoundingClientRect().top < bottom);
        focus(row ? (rows[rows.indexOf(row) + (key === 'ArrowUp' ? -1 : 1)] ?? row) : lastSeen);
      } else if (key === 'End') {
        flushSync(drawNewest);
        focus(rowsOf(list).at(-1));
      } else if (key === 'Home') {
        flushSync(() => drawAround(0));
        focus(rowsOf(list)[0]);
        // Scrolls to the very top, because a note about encryption stands above the first message.
        list.scrollTo({ top: -list.scrollHeight, behavior: 'instant' });
      } else if (key === 'PageUp' || key === 'PageDown') {
        event.preventDefault();
        const top = (key === 'PageUp' ? -PAGE_KEY_SCROLL_RATIO : PAGE_KEY_SCROLL_RATIO) * list.clientHeight;
        animateScroll(list, () => list.scrollBy({ top, behavior: 'instant' }));
      } else if (row && (key === 'ArrowRight' || key === 'ArrowLeft')) {
        const stops = [row, ...controlsOf(row)];
        focus(stops[stops.indexOf(target) + (key === 'ArrowRight' ? 1 : -1)] ?? target);
      } else if (row && target === row && (key === 'Enter' || key === ' ')) {
        event.preventDefault();
        press(row);
      }
    },
    [scroller, press, drawAround, drawNewest],
  );
}
