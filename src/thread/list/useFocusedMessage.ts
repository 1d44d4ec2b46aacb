import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { useStore } from '../../foundation/app';
import type { ChatMessage, MessageId } from '../../foundation/records';
import { animateScroll } from './animateScroll';

const MESSAGE_HIGHLIGHT_MS = 2_500;

type Options = {
  focusMsgId: MessageId | null;
  scroller: RefObject<HTMLElement | null>;
  messages: readonly ChatMessage[];
  /** The index of the first rendered message, and the index after the last one. */
  first: number;
  end: number;
  drawAround(index: number): void;
};

/**
 * Scrolls to the message whose id is `focusMsgId`: the target of a jump or search, or the message at which the thread opens. The message is
 * highlighted for a moment.
 */
export function useFocusedMessage({ focusMsgId, scroller, messages, first, end, drawAround }: Options): void {
  const store = useStore();
  /**
   * Whether the thread is already open when the reader jumps to a message. If not, the list shows the message immediately, without an
   * animation.
   */
  const isOpen = useRef(false);
  /**
   * The id of the message to which the list has already scrolled. This prevents a second scroll to the same message, because the reader may
   * have scrolled away since.
   */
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
    if (isOpen.current) animateScroll(list, toRow);
    else toRow();
    // The reader may have clicked a quote that the jump has removed from the page. The list then got the focus, so pass it on to the quoted
    // message.
    if (document.activeElement === list) row.focus({ preventScroll: true });
  }, [focusMsgId, index >= 0, isDrawn, scroller, drawAround]);

  useEffect(() => {
    isOpen.current = true;
  }, []);

  useEffect(() => {
    if (focusMsgId === null) return;
    const timer = setTimeout(
      () => store.set('focusMsgId', (now) => (now === focusMsgId ? null : now)),
      MESSAGE_HIGHLIGHT_MS,
    );
    return () => clearTimeout(timer);
  }, [store, focusMsgId]);
}
