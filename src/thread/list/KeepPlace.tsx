import { Component, type ReactNode, type RefObject } from 'react';

type Props = {
  scroller: RefObject<HTMLElement | null>;
  /**
   * Whether the reader is at the bottom of the message list. The list then shows each new message, instead of keeping the visible ones in
   * place.
   */
  isAtBottom: RefObject<boolean>;
  children: ReactNode;
};
type Place = { row: Element; top: number };
type Before = { place: Place | null; focused: Element | null };

/**
 * Keeps the visible messages in place when other messages are added, removed or changed. If the focused button is removed from the page,
 * the message list gets the focus.
 */
export class KeepPlace extends Component<Props> {
  private placeNow(): Place | null {
    const list = this.props.scroller.current;
    if (!list || this.props.isAtBottom.current) return null;
    const { left, top, width, height } = list.getBoundingClientRect();
    for (const part of [1 / 2, 1 / 4, 3 / 4]) {
      const row = document
        .elementsFromPoint(left + width / 2, top + height * part)
        .find((element) => element.matches('[data-msg-id]') && list.contains(element));
      if (row) return { row, top: row.getBoundingClientRect().top };
    }
    return null;
  }

  override getSnapshotBeforeUpdate(): Before {
    const focused = document.activeElement;
    const isHere = focused?.matches(':focus-visible') && this.props.scroller.current?.contains(focused);
    return { place: this.placeNow(), focused: isHere ? focused : null };
  }

  override componentDidUpdate(_props: Props, _state: unknown, { place, focused }: Before) {
    const list = this.props.scroller.current;
    if (focused && !focused.isConnected) list?.focus({ preventScroll: true });
    if (!list || !place?.row.isConnected) return;
    const moved = place.row.getBoundingClientRect().top - place.top;
    if (Math.abs(moved) >= 1) list.scrollTop += moved;
  }

  override render() {
    return this.props.children;
  }
}
