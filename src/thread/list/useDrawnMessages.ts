/**
 * Decides which messages of the thread are rendered: at first the newest ones, or those around the target of a jump, and then more as the
 * reader scrolls. Rows far from the reader are removed from the page again, so a long thread opens and scrolls as quickly as a short one.
 */
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ChatMessage, MessageId } from '../../foundation/records';

/** How many messages are rendered when a thread opens. They fill the screen of a phone. */
const INITIALLY_RENDERED_MESSAGES = 24;
const MESSAGES_RENDERED_PER_STEP = 5;
/** More rows are rendered as soon as there are fewer than this many screens of rendered rows above or below the reader. */
const MIN_SCREENFULS_RENDERED_ABOVE_AND_BELOW_VISIBLE_MESSAGES = 2;
/** Rows that are more than this many screens away from the reader are removed from the page. */
const SCREENFULS_KEPT_ABOVE_AND_BELOW_WHEN_UNRENDERING_MESSAGES = 5;
/**
 * Rows are usually removed while the reader scrolls. But if arriving messages have filled this many screens above or below the reader, the
 * rows farthest from the reader are removed without scrolling.
 */
const MAX_SCREENFULS_RENDERED_ABOVE_OR_BELOW_VISIBLE_MESSAGES = 8;
/**
 * When this file measures distances in screens, a screen is at least this high. The phone's keyboard may leave almost no space for the
 * message list, but only for a while.
 */
const MIN_ASSUMED_SCREEN_HEIGHT_PX = 400;

/**
 * Which messages are rendered: `from` is the id of the first one, and `to` the id of the first message that follows them. Without `to`, all
 * newer messages are rendered. These are ids and not indexes, because indexes change when messages are added or removed.
 */
type Range = { from: MessageId; to?: MessageId };
type Messages = readonly ChatMessage[];

const newest = (messages: Messages): Range => ({ from: messages.at(-INITIALLY_RENDERED_MESSAGES)?.id ?? 0 });

const rangeOf = (messages: Messages, first: number, end: number): Range => ({
  from: first > 0 ? messages[first]!.id : 0,
  to: messages[end]?.id,
});

const around = (messages: Messages, index: number) =>
  rangeOf(messages, index - INITIALLY_RENDERED_MESSAGES, index + INITIALLY_RENDERED_MESSAGES);

/** The index of the message with the id `wanted`. If that message was deleted, the index of the next one. */
function indexOfId(messages: Messages, wanted: MessageId): number {
  const index = messages.findIndex(({ id }) => id === wanted);
  return index < 0 ? messages.findIndex(({ id }) => id > wanted) : index;
}

const rowsIn = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[data-msg-id]')];

/**
 * Whether a row must stay on the page, however far the reader scrolls: it has the focus, contains selected text, or contains a voice note
 * or video that was started.
 */
function isInUse(row: HTMLElement): boolean {
  const selection = getSelection();
  return (
    row.contains(document.activeElement) ||
    [...row.querySelectorAll<HTMLMediaElement>('audio, video')].some((media) => !media.paused || media.currentTime) ||
    Boolean(selection && !selection.isCollapsed && selection.containsNode(row, true))
  );
}

/**
 * How many rows at one end of the list can be removed from the page, because they are far from the reader and not in use. `fromEnd`
 * contains the rows in their order from that end.
 */
function countFar(fromEnd: readonly HTMLElement[], isFar: (row: DOMRect) => boolean): number {
  const kept = fromEnd.findIndex((row) => !isFar(row.getBoundingClientRect()) || isInUse(row));
  return Math.max(0, kept);
}

/** `startId` is the id of the message at which the thread opens, or null to open it at the newest message. */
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
  /** The heights of the newer messages that were removed from the page, each with the space above it. */
  const [heights] = useState(() => new Map<MessageId, number>());
  /**
   * The height of the empty space that takes the place of the newer messages that were removed from the page. It keeps the other messages
   * in their places.
   */
  const roomBelow = useMemo(
    () => messages.slice(end).reduce((sum, { id }) => sum + (heights.get(id) ?? 0), 0),
    [messages, end, heights],
  );
  const latest = useRef({ messages, first, end, roomBelow });
  latest.current = { messages, first, end, roomBelow };

  /** Renders another part of the thread. The heights of the messages in between are unknown, so all stored heights are cleared. */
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

  /** Renders the newest messages, unless they are rendered already. */
  const drawNewest = useCallback(() => {
    const { messages, end } = latest.current;
    if (end < messages.length) jump(newest(messages));
  }, [jump]);

  const drawMoreAhead = useCallback(() => {
    const list = scroller.current;
    if (!list) return;
    const { messages, first, end, roomBelow } = latest.current;
    const { clientHeight, scrollTop } = list;
    const screen = Math.max(clientHeight, MIN_ASSUMED_SCREEN_HEIGHT_PX);
    // Renders the new rows immediately. If they appeared between two animation frames, touch scrolling in Chromium would jump by their
    // height.
    const draw = (range: Range) => flushSync(() => setRange(range));

    if (-scrollTop < roomBelow) {
      // The reader has scrolled into the empty space below the rendered rows. So render the messages that belong there.
      let [index, room] = [messages.length, 0];
      while (index > end && room <= -scrollTop) room += heights.get(messages[--index]!.id) ?? 0;
      return draw(around(messages, index));
    }

    const above = list.scrollHeight - clientHeight + scrollTop;
    const needsOlder = first > 0 && above < MIN_SCREENFULS_RENDERED_ABOVE_AND_BELOW_VISIBLE_MESSAGES * screen;
    const below = -scrollTop - roomBelow;
    const needsNewer =
      end < messages.length && below < MIN_SCREENFULS_RENDERED_ABOVE_AND_BELOW_VISIBLE_MESSAGES * screen;
    const needsMore = needsOlder || needsNewer;
    if (!needsMore && Math.max(above, below) < MAX_SCREENFULS_RENDERED_ABOVE_OR_BELOW_VISIBLE_MESSAGES * screen) return;
    const rows = rowsIn(list);
    const view = list.getBoundingClientRect();
    const farAbove = countFar(
      rows,
      ({ bottom }) => bottom < view.top - SCREENFULS_KEPT_ABOVE_AND_BELOW_WHEN_UNRENDERING_MESSAGES * screen,
    );
    const farBelow = countFar(
      rows.toReversed(),
      ({ top }) => top > view.bottom + SCREENFULS_KEPT_ABOVE_AND_BELOW_WHEN_UNRENDERING_MESSAGES * screen,
    );
    // The browser has to lay out the whole list after each change. So remove the rows that are far from the reader in the same step in
    // which new ones are added.
    if (!needsMore && !farAbove && !farBelow) return;

    for (let i = rows.length - farBelow; i < rows.length; i++) {
      const [before, row] = [rows[i - 1]!, rows[i]!];
      heights.set(
        Number(row.dataset.msgId),
        row.getBoundingClientRect().bottom - before.getBoundingClientRect().bottom,
      );
    }
    const nextFirst = first + farAbove - (needsOlder ? MESSAGES_RENDERED_PER_STEP : 0);
    draw(rangeOf(messages, nextFirst, end - farBelow + (needsNewer ? MESSAGES_RENDERED_PER_STEP : 0)));
  }, [scroller, heights]);

  /** Renders more messages if they are needed, but at most once per animation frame. */
  const frame = useRef(0);
  const drawMoreSoon = useCallback(() => {
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(drawMoreAhead);
  }, [drawMoreAhead]);

  // Each time rows were added, check again whether more are needed, because a tall screen or fast scrolling may need several steps.
  useEffect(() => {
    drawMoreSoon();
    return () => cancelAnimationFrame(frame.current);
  }, [first, end, drawMoreSoon]);

  // If all rendered rows fit on the screen, the reader cannot scroll, so there is no scroll event that would render more rows. So also
  // check whether more rows are needed when the size of the list changes.
  useEffect(() => {
    const observer = new ResizeObserver(drawMoreSoon);
    observer.observe(scroller.current!);
    return () => observer.disconnect();
  }, [scroller, drawMoreSoon]);

  return { first, end, roomBelow, drawAround, drawNewest, drawMoreAhead };
}
