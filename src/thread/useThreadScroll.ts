/**
 * Where the reader is in the open thread. The list is drawn from the bottom up, so the browser itself keeps the newest message
 * in view while the keyboard opens or a picture loads; this decides the rest.
 */
import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { ChatMessage } from '../foundation/records';
import { arrivals } from './arrivals';

/** The reader counts as being at the bottom. */
export const STICK_TO_BOTTOM_PX = 96;

type Options = {
  scroller: RefObject<HTMLElement | null>;
  messages: readonly ChatMessage[];
  /** The newest message is among those that are drawn. */
  hasEnd: boolean;
  drawNewest(): void;
};

export function useThreadScroll({ scroller, messages, hasEnd, drawNewest }: Options) {
  const [showJumpBottom, setShowJumpBottom] = useState(false);
  const [pendingBelow, setPendingBelow] = useState(0);
  const isAtBottom = useRef(true);
  const seen = useRef(messages);
  /** On the way down by itself, unless the reader turns back. */
  const isReturning = useRef(false);
  const lastTop = useRef(0);

  const scrollMsgsToBottom = useCallback(
    (smooth = false) => {
      isAtBottom.current = true;
      isReturning.current = smooth;
      setShowJumpBottom(false);
      setPendingBelow(0);
      drawNewest();
      const list = scroller.current;
      if (!list) return;
      // From far away the way there would only be a blur, and a long one.
      if (smooth) list.scrollTop = Math.max(list.scrollTop, -2 * list.clientHeight);
      list.scrollTo({ top: 0, behavior: smooth ? 'smooth' : 'instant' });
    },
    [scroller, drawNewest],
  );

  const onMsgsScroll = useCallback(() => {
    // Zero at the bottom, and negative above it.
    const top = scroller.current?.scrollTop ?? 0;
    const isNear = hasEnd && -top <= STICK_TO_BOTTOM_PX;
    isReturning.current &&= !isNear && top >= lastTop.current;
    lastTop.current = top;
    if (isReturning.current) return;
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
    const incoming = arrived.filter(({ isSystem }) => !isSystem).length;
    if (!incoming) return;
    setPendingBelow((count) => count + incoming);
    setShowJumpBottom(true);
  }, [messages, scrollMsgsToBottom]);

  return { isAtBottom, showJumpBottom, pendingBelow, scrollMsgsToBottom, onMsgsScroll };
}
