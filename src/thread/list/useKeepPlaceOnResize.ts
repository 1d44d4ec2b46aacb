import { type RefObject, useEffect } from 'react';

type Options = { scroller: RefObject<HTMLElement | null>; isAtBottom: RefObject<boolean> };

const topOf = (element: Element) => element.getBoundingClientRect().top;

/**
 * When the message list gets wider or narrower, the lines of all messages break differently. This keeps the message in the middle of the
 * screen in its place.
 */
export function useKeepPlaceOnResize({ scroller, isAtBottom }: Options): void {
  useEffect(() => {
    const list = scroller.current;
    if (!list) return;
    let { clientWidth, clientHeight, scrollTop } = list;
    const onScroll = () => {
      scrollTop = list.scrollTop;
    };
    function keep() {
      // Gives the list its former width for a moment, to find out which message was in the middle.
      list!.style.width = `${clientWidth + list!.offsetWidth - list!.clientWidth}px`;
      list!.scrollTop = scrollTop;
      const middle = list!.getBoundingClientRect().bottom - clientHeight / 2;
      const rows = [...list!.querySelectorAll('[data-msg-id]')];
      const row = rows.find((one) => one.getBoundingClientRect().bottom > middle);
      const below = row && topOf(row) - middle;
      list!.style.width = '';
      if (row) list!.scrollTop += topOf(row) - topOf(list!) - list!.clientHeight / 2 - below!;
    }
    const observer = new ResizeObserver(() => {
      if (list.clientWidth !== clientWidth && !isAtBottom.current) keep();
      ({ clientWidth, clientHeight, scrollTop } = list);
    });
    observer.observe(list);
    list.addEventListener('scroll', onScroll);
    return () => {
      observer.disconnect();
      list.removeEventListener('scroll', onScroll);
    };
  }, [scroller, isAtBottom]);
}
