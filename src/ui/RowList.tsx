import { type FocusEvent, type KeyboardEvent, type ReactNode, useRef } from 'react';
import { RowListContext } from './ListRow';

const rowsIn = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[data-row]')];

/**
 * A list whose rows can be reached by keyboard. The Tab key moves the focus into the list and out of it again, and the arrow keys move it
 * from row to row.
 */
export function RowList({ children }: { children: ReactNode }) {
  const last = useRef<HTMLElement>(null);

  function onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
    if (target !== currentTarget) {
      last.current = target;
      return;
    }
    // The list itself got the focus, so pass it on to a row. Only do this if the user pressed a key, because some browsers also focus the
    // list when the user clicks a row.
    if (!target.matches(':focus-visible')) return;
    const rows = rowsIn(currentTarget);
    const stop =
      rows.find((row) => row === last.current) ??
      rows.find((row) => row.getAttribute('aria-current') === 'true') ??
      rows[0];
    stop?.focus();
  }

  /** `onKeyDown` may have made the list unreachable by the Tab key. When the focus has left the list, make it reachable again. */
  function onBlur({ currentTarget }: FocusEvent<HTMLElement>) {
    currentTarget.tabIndex = 0;
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, currentTarget: list } = event;
    if (key === 'Tab' && event.shiftKey) {
      // The list passes its focus on to a row, so Shift+Tab could never move the focus out of the list. So make the list itself unreachable
      // for this key press.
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

/** Whether the user is moving through the rows of a list by keyboard. While they do, nothing else may take the focus. */
export function isChoosingRow(): boolean {
  const row = document.activeElement;
  return Boolean(
    row?.matches('[data-row]:focus-visible') && row.getClientRects().length && !row.closest('[role=dialog]'),
  );
}
