/** The duration of one frame at 60 Hz. Measured by a timer and not by the browser's frames, because hidden pages have none. */
const SCREEN_FRAME_DURATION_MS = 16;

/**
 * Collects items for the duration of one screen frame and handles them together, so that the screen is drawn once for all of them. In a
 * hidden page, each item is handled immediately. `flush` handles the collected items without waiting for the end of the frame.
 */
export function batchPerScreenFrame<T>(run: (items: T[]) => void) {
  let waiting: T[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;

  function flush() {
    clearTimeout(timer);
    const items = waiting;
    waiting = [];
    if (items.length) run(items);
  }
  return {
    flush,
    add(item: T): void {
      waiting.push(item);
      if (globalThis.document?.hidden) flush();
      else if (waiting.length === 1) timer = setTimeout(flush, SCREEN_FRAME_DURATION_MS);
    },
  };
}
