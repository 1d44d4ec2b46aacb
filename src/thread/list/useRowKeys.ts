import { type KeyboardEvent, type RefObject, useCallback } from 'react';
import { flushSync } from 'react-dom';
import { glide } from './glide';

/** A page is less than what is in sight: a line or two stay, to read on from. */
const PAGE = 0.875;

type Options = {
  scroller: RefObject<HTMLElement | null>;
  /** What Enter does to the row that has the focus. */
  press(row: HTMLElement): void;
  drawAround(index: number): void;
  drawNewest(): void;
};

const rowsOf = (scroller: HTMLElement) => [...scroller.querySelectorAll<HTMLElement>('[data-msg-id][tabindex]')];
const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('a, button, summary, input:enabled')];

/**
 * The list is one stop of the Tab key. Inside it the arrows go from message to message, and sideways through the links and
 * buttons of one.
 */
export function useRowKeys({ scroller, press, drawAround, drawNewest }: Options) {
  return useCallback(
    (event: KeyboardEvent) => {
      const list = scroller.current;
      const { target, key } = event;
      if (!list || !(target instanceof HTMLElement) || !list.contains(target)) return;
      if (event.altKey || event.ctrlKey || event.metaKey) return;
      // A key held too long is one press.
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
        // Where the thread begins, above them all.
        list.scrollTo({ top: -list.scrollHeight, behavior: 'instant' });
      } else if (key === 'PageUp' || key === 'PageDown') {
        event.preventDefault();
        const top = (key === 'PageUp' ? -PAGE : PAGE) * list.clientHeight;
        glide(list, () => list.scrollBy({ top, behavior: 'instant' }));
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
