/** As long as a frame lasts. A timer, because frames stop in a hidden page. */
const FRAME_MS = 16;

/** Collects what comes within a frame and runs it at once; without delay where nobody looks. `flush` does not wait either. */
export function perFrame<T>(run: (items: T[]) => void) {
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
      else if (waiting.length === 1) timer = setTimeout(flush, FRAME_MS);
    },
  };
}
