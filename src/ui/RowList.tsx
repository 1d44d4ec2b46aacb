import { type FocusEvent, type KeyboardEvent, type ReactNode, useRef } from 'react';
import { RowListContext } from './ListRow';

const rowsIn = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[data-row]')];

/** Rows to choose from. They are one stop of the Tab key, and inside it the arrow keys go from row to row. */
export function RowList({ children }: { children: ReactNode }) {
  const last = useRef<HTMLElement>(null);

  function onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
    if (target !== currentTarget) {
      last.current = target;
      return;
    }
    // Not by mouse: some browsers give the list the focus when a row is pressed.
    if (!target.matches(':focus-visible')) return;
    const rows = rowsIn(currentTarget);
    const stop =
      rows.find((row) => row === last.current) ??
      rows.find((row) => row.getAttribute('aria-current') === 'true') ??
      rows[0];
    stop?.focus();
  }

  /** The focus has found its way: the next one may come back at once. */
  function onBlur({ currentTarget }: FocusEvent<HTMLElement>) {
    currentTarget.tabIndex = 0;
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, currentTarget: list } = event;
    if (key === 'Tab' && event.shiftKey) {
      // The way back leads past the list itself, which would give the focus to a row again.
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
    // biome-ignore lint/a11y/noNoninteractiveTabindex: whoever comes here by keyboard is led on to a row
    // biome-ignore lint/a11y/noStaticElementInteractions: the rows are what one presses
    <div tabIndex={0} onFocus={onFocus} onBlur={onBlur} onKeyDown={onKeyDown}>
      <RowListContext value={true}>{children}</RowListContext>
    </div>
  );
}

/** While somebody goes through a list by keyboard, the focus is theirs. */
export function isChoosingRow(): boolean {
  const row = document.activeElement;
  return Boolean(
    row?.matches('[data-row]:focus-visible') && row.getClientRects().length && !row.closest('[role=dialog]'),
  );
}
