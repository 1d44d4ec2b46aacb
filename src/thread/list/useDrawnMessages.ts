/**
 * Which messages are drawn: the newest ones at first, those around a message that was jumped to, and more on either side as the
 * reader comes near. A long thread therefore opens, and jumps, as quickly as a short one.
 */
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ChatMessage, MessageId } from '../../foundation/records';

/** Fills a phone's screen. */
const FIRST_ROWS = 24;
const MORE_ROWS = 5;
/** More rows are drawn when fewer screens than this are left. */
const SCREENS_AHEAD = 2;

/** Both ends by id, since messages come and go. Without `to`, whatever comes is drawn. */
type Range = { from: MessageId; to?: MessageId };
type Messages = readonly ChatMessage[];

const newest = (messages: Messages): Range => ({ from: messages.at(-FIRST_ROWS)?.id ?? 0 });

const rangeOf = (messages: Messages, first: number, end: number): Range => ({
  from: first > 0 ? messages[first]!.id : 0,
  to: messages[end]?.id,
});

const around = (messages: Messages, index: number) => rangeOf(messages, index - FIRST_ROWS, index + FIRST_ROWS);

/** Of this message or, when it is gone, of the next. */
function indexOfId(messages: Messages, wanted: MessageId): number {
  const index = messages.findIndex(({ id }) => id === wanted);
  return index < 0 ? messages.findIndex(({ id }) => id > wanted) : index;
}

/** `startId` names the message that the thread is opened at, if any. */
export function useDrawnMessages(
  scroller: RefObject<HTMLElement | null>,
  messages: Messages,
  startId: MessageId | null,
) {
  const [range, setRange] = useState(() => {
    const start = messages.findIndex(({ id }) => id === startId);
    return start < 0 ? newest(messages) : around(messages, start);
  });
  const first = Math.max(0, indexOfId(messages, range.from));
  const to = range.to === undefined ? -1 : indexOfId(messages, range.to);
  const end = to < 0 ? messages.length : to;
  const latest = useRef({ messages, first, end });
  latest.current = { messages, first, end };

  const drawAround = useCallback((index: number) => {
    const { messages, first, end } = latest.current;
    if (index < first || index >= end) setRange(around(messages, index));
  }, []);

  /** Goes back to the end of the thread. Rows that are drawn up to there stay. */
  const drawNewest = useCallback(() => {
    const { messages, end } = latest.current;
    if (end < messages.length) setRange(newest(messages));
  }, []);

  const drawMoreAhead = useCallback(() => {
    const list = scroller.current;
    if (!list) return;
    const { messages, first, end } = latest.current;
    const ahead = SCREENS_AHEAD * list.clientHeight;
    const needsOlder = first > 0 && list.scrollHeight - list.clientHeight + list.scrollTop < ahead;
    const needsNewer = end < messages.length && -list.scrollTop < ahead;
    if (!needsOlder && !needsNewer) return;
    const range = rangeOf(messages, needsOlder ? first - MORE_ROWS : first, needsNewer ? end + MORE_ROWS : end);
    // Within the frame: rows that come between two of them throw a finger's scrolling as far as they are tall (Chromium).
    flushSync(() => setRange(range));
  }, [scroller]);

  // Once more after every step, for a tall screen or a very quick finger.
  useEffect(() => {
    const frame = requestAnimationFrame(drawMoreAhead);
    return () => cancelAnimationFrame(frame);
  }, [first, end, drawMoreAhead]);

  return { first, end, drawAround, drawNewest, drawMoreAhead };
}
