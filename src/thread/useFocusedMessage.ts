import { type RefObject, useEffect, useLayoutEffect } from 'react';
import { useApp, useStore } from '../foundation/app';
import type { ChatMessage, MessageId } from '../foundation/records';

const FLASH_MS = 2_500;
/** Above the message there is some of what came before it. */
const ROWS_BEFORE = 12;

type Options = {
  scroller: RefObject<HTMLElement | null>;
  messages: readonly ChatMessage[];
  first: number;
  drawFrom(index: number): void;
};

/** Brings the reader to the message that a jump, a search or the opening of the thread names, and marks it for a moment. */
export function useFocusedMessage({ scroller, messages, first, drawFrom }: Options): MessageId | null {
  const store = useStore();
  const focusMsgId = useApp((state) => state.focusMsgId);
  const index = focusMsgId === null ? -1 : messages.findIndex(({ id }) => id === focusMsgId);
  const isDrawn = index >= first;

  useLayoutEffect(() => {
    if (index < 0) return;
    if (!isDrawn) return drawFrom(index - ROWS_BEFORE);
    const list = scroller.current;
    const row = list?.querySelector(`[data-msg-id="${focusMsgId}"]`);
    if (!list || !row) return;
    // From far away the way there is only a blur.
    const distance = Math.abs(row.getBoundingClientRect().top - list.getBoundingClientRect().top);
    row.scrollIntoView({ block: 'center', behavior: distance > 3 * list.clientHeight ? 'instant' : 'smooth' });
  }, [focusMsgId, index >= 0, isDrawn, scroller, drawFrom]);

  useEffect(() => {
    if (focusMsgId === null) return;
    const timer = setTimeout(() => store.set('focusMsgId', (now) => (now === focusMsgId ? null : now)), FLASH_MS);
    return () => clearTimeout(timer);
  }, [store, focusMsgId]);

  return focusMsgId;
}
