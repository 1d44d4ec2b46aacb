import { createLanes } from './lanes';

/** While others knock, newcomers wait so long for their login. */
const MOST_WAIT_MS = 20;

/**
 * Each round of the event loop takes in one new connection, in the order in which they knocked, and what follows from a login may be as much
 * work as dozens of rounds. So whoever knocks thousands of times at once would keep everybody else waiting outside. Therefore newcomers are
 * let in first, and served when nobody knocks any more, or one of each network after a moment.
 */
export function createDoor() {
  const waiting = createLanes<() => void>();
  let isServing = false;
  let isKnocking = false;

  function serve() {
    for (let left = waiting.count(); left; left--) waiting.take()!();
    isServing = !waiting.isEmpty();
    if (isServing) wait(performance.now() + MOST_WAIT_MS);
  }

  function wait(latest: number) {
    isKnocking = false;
    setImmediate(() => (isKnocking && performance.now() < latest ? wait(latest) : serve()));
  }

  return {
    /** A new connection. */
    knock() {
      isKnocking = true;
    },
    enter(name: string, open: () => void) {
      waiting.add(name, open);
      if (isServing) return;
      isServing = true;
      wait(performance.now() + MOST_WAIT_MS);
    },
  };
}
