import { type KeyboardEvent, type RefObject, useCallback } from 'react';
import { flushSync } from 'react-dom';
import { animateScroll } from './animateScroll';

/** The Page Up and Page Down keys scroll by this share of the list's height, so that one or two lines stay in view. */
const PAGE_UP_DOWN_SCROLL_TO_HEIGHT_RATIO = 0.875;

type Options = {
  scroller: RefObject<HTMLElement | null>;
  /** Called when the user presses Enter or Space on a focused message row. */
  press(row: HTMLElement): void;
  drawAround(index: number): void;
  drawNewest(): void;
};

const rowsOf = (scroller: HTMLElement) => [...scroller.querySelectorAll<HTMLElement>('[data-msg-id][tabindex]')];
const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('a, button, summary, input:enabled')];

/**
 * Handles keys in the message list. The Tab key moves the focus to the list as a whole, the up and down arrows move it from message to
 * message, and the left and right arrows through the buttons and links of one message.
 */
export function useRowKeys({ scroller, press, drawAround, drawNewest }: Options) {
  return useCallback(
    (event: KeyboardEvent) => {
      const list = scroller.current;
      const { target, key } = event;
      if (!list || !(target instanceof HTMLElement) || !list.contains(target)) return;
      if (event.altKey || event.ctrlKey || event.metaKey) return;
      // While the user holds down the Enter key, ignore its repeated events.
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
        // The Home key scrolls to the very top, because there is a note about encryption above the first message.
        list.scrollTo({ top: -list.scrollHeight, behavior: 'instant' });
      } else if (key === 'PageUp' || key === 'PageDown') {
        event.preventDefault();
        const top =
          (key === 'PageUp' ? -PAGE_UP_DOWN_SCROLL_TO_HEIGHT_RATIO : PAGE_UP_DOWN_SCROLL_TO_HEIGHT_RATIO) *
          list.clientHeight;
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
