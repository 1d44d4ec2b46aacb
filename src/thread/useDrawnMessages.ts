/** Which messages are drawn: the newest ones at first, and the older ones as the reader comes near them. */
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';
import type { ChatMessage, MessageId } from '../foundation/records';

/** Fills a phone's screen. */
const FIRST_ROWS = 24;
const MORE_ROWS = 40;
/** Older rows are drawn when fewer screens than this lie above the reader. */
const SCREENS_AHEAD = 2;

const indexFrom = (messages: readonly ChatMessage[], id: MessageId) =>
  Math.max(
    0,
    messages.findIndex((message) => message.id >= id),
  );

export function useDrawnMessages(scroller: RefObject<HTMLElement | null>, messages: readonly ChatMessage[]) {
  const [oldestId, setOldestId] = useState(() => messages.at(-FIRST_ROWS)?.id ?? 0);
  const first = indexFrom(messages, oldestId);
  const latest = useRef({ messages, first });
  latest.current = { messages, first };

  /** Draws everything from this message on. */
  const drawFrom = useCallback((index: number) => {
    const { messages, first } = latest.current;
    if (index < first) setOldestId(index > 0 ? messages[index]!.id : 0);
  }, []);

  const drawMoreAhead = useCallback(() => {
    const list = scroller.current;
    if (!list || !latest.current.first) return;
    const above = list.scrollHeight - list.clientHeight + list.scrollTop;
    if (above < SCREENS_AHEAD * list.clientHeight) drawFrom(latest.current.first - MORE_ROWS);
  }, [scroller, drawFrom]);

  // Once more after every step, for a tall screen or a very quick finger.
  useEffect(drawMoreAhead, [first, drawMoreAhead]);

  return { first, drawFrom, drawMoreAhead };
}
