import { createFairQueue } from './fairQueue';

/** While new connections keep arriving, a login is delayed by no more than 20 ms. */
const MAX_LOGIN_DELAY_MS = 20;

/**
 * Each round of the event loop accepts one new connection, in the order in which they arrived. The work after a login may take as long as
 * dozens of rounds. So if thousands of clients connected at once, everybody else would wait to be accepted. Therefore connections are
 * accepted first. Their logins follow when no more connections arrive, or after a moment, one for each network at a time.
 */
export function createLoginQueue() {
  const waiting = createFairQueue<() => void>();
  let isServing = false;
  let isKnocking = false;

  function serve() {
    for (let left = waiting.count(); left; left--) waiting.take()!();
    isServing = !waiting.isEmpty();
    if (isServing) wait(performance.now() + MAX_LOGIN_DELAY_MS);
  }

  function wait(latest: number) {
    isKnocking = false;
    setImmediate(() => (isKnocking && performance.now() < latest ? wait(latest) : serve()));
  }

  return {
    /** Call this for each new connection, before it logs in. */
    noteConnection() {
      isKnocking = true;
    },
    add(name: string, open: () => void) {
      waiting.add(name, open);
      if (isServing) return;
      isServing = true;
      wait(performance.now() + MAX_LOGIN_DELAY_MS);
    },
  };
}
