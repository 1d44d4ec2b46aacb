import { type FocusEvent, type KeyboardEvent, type ReactNode, useRef } from 'react';
import { RowListContext } from './ListRow';

const rowsIn = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[data-row]')];

/** A list of rows to choose from by keyboard. Tab goes to the list and past it, and the arrow keys move from row to row. */
export function RowList({ children }: { children: ReactNode }) {
  const last = useRef<HTMLElement>(null);

  function onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
    if (target !== currentTarget) {
      last.current = target;
      return;
    }
    // Pass the focus on to a row only if the user moves by keyboard. Some browsers also focus the list when the mouse presses a row.
    if (!target.matches(':focus-visible')) return;
    const rows = rowsIn(currentTarget);
    const stop =
      rows.find((row) => row === last.current) ??
      rows.find((row) => row.getAttribute('aria-current') === 'true') ??
      rows[0];
    stop?.focus();
  }

  /** Makes the list reachable by Tab again, after Shift+Tab has skipped it. */
  function onBlur({ currentTarget }: FocusEvent<HTMLElement>) {
    currentTarget.tabIndex = 0;
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, currentTarget: list } = event;
    if (key === 'Tab' && event.shiftKey) {
      // Shift+Tab has to skip the list itself, because the list would return the focus to a row.
      list.tabIndex = -1;
      return;
    }
    const rows = rowsIn(list);
    const at = rows.indexOf(event.target as HTMLElement);
    const next = { ArrowDown: rows[at + 1], ArrowUp: rows[at - 1], Home: rows[0], End: rows.at(-1) }[key];
    if (!next || at < 0) return;
    event.preventDefault();
    next.focus();
  }

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the list passes the keyboard focus on to a row
    // biome-ignore lint/a11y/noStaticElementInteractions: only the rows inside can be pressed
    <div tabIndex={0} onFocus={onFocus} onBlur={onBlur} onKeyDown={onKeyDown}>
      <RowListContext value={true}>{children}</RowListContext>
    </div>
  );
}

/** Whether the user is moving through a list by keyboard. Then nothing else may take the focus. */
export function isChoosingRow(): boolean {
  const row = document.activeElement;
  return Boolean(
    row?.matches('[data-row]:focus-visible') && row.getClientRects().length && !row.closest('[role=dialog]'),
  );
}
