/**
 * Where the reader is in the open thread. The list is drawn from the bottom up, so the browser itself keeps the newest message
 * in view while the keyboard opens or a picture loads; this decides the rest.
 */
import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { ChatMessage } from '../../foundation/records';
import { arrivals } from './arrivals';
import { glide } from './glide';

/** The reader counts as being at the bottom. */
export const STICK_TO_BOTTOM_PX = 96;

type Options = {
  scroller: RefObject<HTMLElement | null>;
  messages: readonly ChatMessage[];
  /** The newest message is among those that are drawn. */
  hasEnd: boolean;
  drawNewest(): void;
};

/** The place of the first message that ends below the visible part of the list. */
function firstBelow(list: HTMLElement | null, messages: readonly ChatMessage[]): number {
  const edge = list?.getBoundingClientRect().bottom ?? 0;
  const rows = [...(list?.querySelectorAll<HTMLElement>('[data-msg-id]') ?? [])];
  const id = Number(rows.find((row) => row.getBoundingClientRect().bottom > edge)?.dataset.msgId);
  return Math.max(
    0,
    messages.findIndex((message) => message.id === id),
  );
}

export function useThreadScroll({ scroller, messages, hasEnd, drawNewest }: Options) {
  const [showJumpBottom, setShowJumpBottom] = useState(false);
  const [pendingBelow, setPendingBelow] = useState(0);
  const isAtBottom = useRef(true);
  const seen = useRef(messages);

  const scrollMsgsToBottom = useCallback(
    (smooth = false) => {
      isAtBottom.current = true;
      setShowJumpBottom(false);
      setPendingBelow(0);
      drawNewest();
      const list = scroller.current;
      const toEnd = () => list?.scrollTo({ top: 0, behavior: 'instant' });
      if (list && smooth) glide(list, toEnd);
      else toEnd();
    },
    [scroller, drawNewest],
  );

  const onMsgsScroll = useCallback(() => {
    // Zero at the bottom, and negative above it.
    const top = scroller.current?.scrollTop ?? 0;
    const isNear = hasEnd && -top <= STICK_TO_BOTTOM_PX;
    isAtBottom.current = isNear;
    setShowJumpBottom(!isNear);
    if (isNear) setPendingBelow(0);
  }, [scroller, hasEnd]);

  // A jump may leave the end behind without any scrolling.
  useLayoutEffect(() => {
    if (!hasEnd) onMsgsScroll();
  }, [hasEnd, onMsgsScroll]);

  useLayoutEffect(() => {
    const arrived = arrivals(seen.current, messages);
    seen.current = messages;
    if (!arrived.length) return;
    if (isAtBottom.current || arrived.some(({ isSelf }) => isSelf)) return scrollMsgsToBottom();
    // Texts that came late may stand above the reader.
    const below = new Set(messages.slice(firstBelow(scroller.current, messages)));
    const incoming = arrived.filter((message) => !message.isSystem && below.has(message)).length;
    if (!incoming) return;
    setPendingBelow((count) => count + incoming);
    setShowJumpBottom(true);
  }, [messages, scroller, scrollMsgsToBottom]);

  return { isAtBottom, showJumpBottom, pendingBelow, scrollMsgsToBottom, onMsgsScroll };
}
