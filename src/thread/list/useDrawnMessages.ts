/**
 * Which messages are drawn: the newest ones at first, those around a message that was jumped to, and more on either side as the
 * reader comes near. A long thread therefore opens, and jumps, as quickly as a short one. What the reader has left far behind is let
 * go of, so that it also scrolls like one.
 */
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ChatMessage, MessageId } from '../../foundation/records';

/** Fills a phone's screen. */
const FIRST_ROWS = 24;
const MORE_ROWS = 5;
/** More rows are drawn when fewer screens than this are left. */
const SCREENS_AHEAD = 2;
/** Rows that are farther away than this are let go of. */
const SCREENS_KEPT = 5;
/** So much gathers on one side at most where messages come and nobody scrolls. */
const MOST_SCREENS = 8;
/** Above a keyboard next to nothing may be left of the list, which is a whole screen again a moment later. */
const LEAST_SCREEN_PX = 400;

/** Both ends by id, since messages come and go. Without `to`, whatever comes is drawn. */
type Range = { from: MessageId; to?: MessageId };
type Messages = readonly ChatMessage[];

const newest = (messages: Messages): Range => ({ from: messages.at(-FIRST_ROWS)?.id ?? 0 });

const rangeOf = (messages: Messages, first: number, end: number): Range => ({
  from: first > 0 ? messages[first]!.id : 0,
  to: messages[end]?.id,
});

const around = (messages: Messages, index: number) => rangeOf(messages, index - FIRST_ROWS, index + FIRST_ROWS);

/** The index of this message or, when it is gone, of the next one. */
function indexOfId(messages: Messages, wanted: MessageId): number {
  const index = messages.findIndex(({ id }) => id === wanted);
  return index < 0 ? messages.findIndex(({ id }) => id > wanted) : index;
}

const rowsIn = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[data-msg-id]')];

/** Whoever types, listens, has stopped in between or marks a text there goes on, however far they scroll. */
function isInUse(row: HTMLElement): boolean {
  const selection = getSelection();
  return (
    row.contains(document.activeElement) ||
    [...row.querySelectorAll<HTMLMediaElement>('audio, video')].some((media) => !media.paused || media.currentTime) ||
    Boolean(selection && !selection.isCollapsed && selection.containsNode(row, true))
  );
}

/** How many at this end of the list nobody needs any more. */
function countFar(fromEnd: readonly HTMLElement[], isFar: (row: DOMRect) => boolean): number {
  const kept = fromEnd.findIndex((row) => !isFar(row.getBoundingClientRect()) || isInUse(row));
  return Math.max(0, kept);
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
  /** How much room each message took below the one before it, for those that were let go of at the end. */
  const [heights] = useState(() => new Map<MessageId, number>());
  /** They leave their room: nothing moves while they go and come back. */
  const roomBelow = useMemo(
    () => messages.slice(end).reduce((sum, { id }) => sum + (heights.get(id) ?? 0), 0),
    [messages, end, heights],
  );
  const latest = useRef({ messages, first, end, roomBelow });
  latest.current = { messages, first, end, roomBelow };

  /** Nobody knows how much room the messages between there and here take: the known heights are forgotten. */
  const jump = useCallback(
    (range: Range) => {
      heights.clear();
      setRange(range);
    },
    [heights],
  );

  const drawAround = useCallback(
    (index: number) => {
      const { messages, first, end } = latest.current;
      if (index < first || index >= end) jump(around(messages, index));
    },
    [jump],
  );

  /** Goes back to the end of the thread. Rows that are drawn up to there stay. */
  const drawNewest = useCallback(() => {
    const { messages, end } = latest.current;
    if (end < messages.length) jump(newest(messages));
  }, [jump]);

  const drawMoreAhead = useCallback(() => {
    const list = scroller.current;
    if (!list) return;
    const { messages, first, end, roomBelow } = latest.current;
    const { clientHeight, scrollTop } = list;
    const screen = Math.max(clientHeight, LEAST_SCREEN_PX);
    // Within the frame: rows that come between two of them throw a finger's scrolling as far as they are tall (Chromium).
    const draw = (range: Range) => flushSync(() => setRange(range));

    if (-scrollTop < roomBelow) {
      // The reader was quicker, and sees the room that was left.
      let [index, room] = [messages.length, 0];
      while (index > end && room <= -scrollTop) room += heights.get(messages[--index]!.id) ?? 0;
      return draw(around(messages, index));
    }

    const above = list.scrollHeight - clientHeight + scrollTop;
    const needsOlder = first > 0 && above < SCREENS_AHEAD * screen;
    const below = -scrollTop - roomBelow;
    const needsNewer = end < messages.length && below < SCREENS_AHEAD * screen;
    const needsMore = needsOlder || needsNewer;
    if (!needsMore && Math.max(above, below) < MOST_SCREENS * screen) return;
    const rows = rowsIn(list);
    const view = list.getBoundingClientRect();
    const farAbove = countFar(rows, ({ bottom }) => bottom < view.top - SCREENS_KEPT * screen);
    const farBelow = countFar(rows.toReversed(), ({ top }) => top > view.bottom + SCREENS_KEPT * screen);
    // They are let go of in the same step as others come: after each one the browser lays out the whole list.
    if (!needsMore && !farAbove && !farBelow) return;

    for (let i = rows.length - farBelow; i < rows.length; i++) {
      const [before, row] = [rows[i - 1]!, rows[i]!];
      heights.set(
        Number(row.dataset.msgId),
        row.getBoundingClientRect().bottom - before.getBoundingClientRect().bottom,
      );
    }
    const nextFirst = first + farAbove - (needsOlder ? MORE_ROWS : 0);
    draw(rangeOf(messages, nextFirst, end - farBelow + (needsNewer ? MORE_ROWS : 0)));
  }, [scroller, heights]);

  /** A few rows to a frame, whoever asks. */
  const frame = useRef(0);
  const drawMoreSoon = useCallback(() => {
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(drawMoreAhead);
  }, [drawMoreAhead]);

  // Once more after every step, for a tall screen or a very quick finger.
  useEffect(() => {
    drawMoreSoon();
    return () => cancelAnimationFrame(frame.current);
  }, [first, end, drawMoreSoon]);

  // Where all rows are in sight nobody can scroll to more of them.
  useEffect(() => {
    const observer = new ResizeObserver(drawMoreSoon);
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, [scroller, drawMoreSoon]);

  return { first, end, roomBelow, drawAround, drawNewest, drawMoreAhead };
}
