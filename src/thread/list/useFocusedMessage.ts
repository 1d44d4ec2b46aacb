import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { useStore } from '../../foundation/app';
import type { ChatMessage, MessageId } from '../../foundation/records';
import { glide } from './glide';

const FLASH_MS = 2_500;

type Options = {
  focusMsgId: MessageId | null;
  scroller: RefObject<HTMLElement | null>;
  messages: readonly ChatMessage[];
  /** Those that are drawn: from the first up to, and without, the end. */
  first: number;
  end: number;
  drawAround(index: number): void;
};

/** Brings the reader to the message that a jump, a search or the opening of the thread names, and lets go of it after a moment. */
export function useFocusedMessage({ focusMsgId, scroller, messages, first, end, drawAround }: Options): void {
  const store = useStore();
  /** A thread is opened at its message, and not on the way to it. */
  const isOpen = useRef(false);
  /** From there the reader may go elsewhere at once. */
  const reached = useRef<MessageId | null>(null);
  const index = focusMsgId === null ? -1 : messages.findIndex(({ id }) => id === focusMsgId);
  const isDrawn = index >= first && index < end;

  useLayoutEffect(() => {
    if (focusMsgId === null) reached.current = null;
    if (index < 0 || reached.current === focusMsgId) return;
    if (!isDrawn) return drawAround(index);
    const list = scroller.current;
    const row = list?.querySelector<HTMLElement>(`[data-msg-id="${focusMsgId}"]`);
    if (!list || !row) return;
    reached.current = focusMsgId;
    const toRow = () => row.scrollIntoView({ block: 'center', behavior: 'instant' });
    if (isOpen.current) glide(list, toRow);
    else toRow();
    // The quote that led here may be gone by now.
    if (document.activeElement === list) row.focus({ preventScroll: true });
  }, [focusMsgId, index >= 0, isDrawn, scroller, drawAround]);

  useEffect(() => {
    isOpen.current = true;
  }, []);

  useEffect(() => {
    if (focusMsgId === null) return;
    const timer = setTimeout(() => store.set('focusMsgId', (now) => (now === focusMsgId ? null : now)), FLASH_MS);
    return () => clearTimeout(timer);
  }, [store, focusMsgId]);
}
