/**
 * Decides when the message list scrolls to the newest message, and counts the new messages that the reader has not reached yet. The styles
 * lay out the list from the bottom up, so the browser itself keeps the newest message visible when the phone's keyboard opens or a picture
 * loads.
 */
import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { ChatMessage } from '../../foundation/records';
import { animateScroll } from './animateScroll';
import { arrivals } from './arrivals';

/** If the reader is closer than this to the end of the list, the list scrolls to each new message. */
export const STICK_TO_BOTTOM_PX = 96;

type Options = {
  scroller: RefObject<HTMLElement | null>;
  messages: readonly ChatMessage[];
  /** Whether the newest message is rendered. */
  hasEnd: boolean;
  drawNewest(): void;
};

/** The index of the first message whose lower edge is below the visible part of the list. */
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
      if (list && smooth) animateScroll(list, toEnd);
      else toEnd();
    },
    [scroller, drawNewest],
  );

  const onMsgsScroll = useCallback(() => {
    // `scrollTop` is zero at the bottom, and negative above it.
    const top = scroller.current?.scrollTop ?? 0;
    const isNear = hasEnd && -top <= STICK_TO_BOTTOM_PX;
    isAtBottom.current = isNear;
    setShowJumpBottom(!isNear);
    if (isNear) setPendingBelow(0);
  }, [scroller, hasEnd]);

  // A jump can render older messages without a scroll event. So check here, too, whether the reader is still at the bottom.
  useLayoutEffect(() => {
    if (!hasEnd) onMsgsScroll();
  }, [hasEnd, onMsgsScroll]);

  useLayoutEffect(() => {
    const arrived = arrivals(seen.current, messages);
    seen.current = messages;
    if (!arrived.length) return;
    if (isAtBottom.current || arrived.some(({ isSelf }) => isSelf)) return scrollMsgsToBottom();
    // Messages that arrive late may belong above the reader, so count only those that are below.
    const below = new Set(messages.slice(firstBelow(scroller.current, messages)));
    const incoming = arrived.filter((message) => !message.isSystem && below.has(message)).length;
    if (!incoming) return;
    setPendingBelow((count) => count + incoming);
    setShowJumpBottom(true);
  }, [messages, scroller, scrollMsgsToBottom]);

  return { isAtBottom, showJumpBottom, pendingBelow, scrollMsgsToBottom, onMsgsScroll };
}
