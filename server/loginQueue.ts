import { createFairQueue } from './fairQueue';

/**
 * While new connections keep arriving, one login from each queue is handled after this time at the latest. Small networks have one queue,
 * large ones several.
 */
const WHILE_CONNECTIONS_ARRIVE_HANDLE_ONE_LOGIN_PER_QUEUE_EVERY_MS = 20;

/**
 * Delays logins while new connections are waiting to be accepted. The event loop accepts only one connection in each round, and the work
 * after a login may take as long as dozens of rounds. So if thousands of clients connected together and no login were delayed, everybody
 * else would have to wait for them. Logins are handled when no more connections arrive, or after
 * `WHILE_CONNECTIONS_ARRIVE_HANDLE_ONE_LOGIN_PER_QUEUE_EVERY_MS`, one from each queue at a time.
 */
export function createLoginQueue() {
  const waiting = createFairQueue<() => void>();
  let isServing = false;
  let isKnocking = false;

  function serve() {
    for (let left = waiting.count(); left; left--) waiting.take()!();
    isServing = !waiting.isEmpty();
    if (isServing) wait(performance.now() + WHILE_CONNECTIONS_ARRIVE_HANDLE_ONE_LOGIN_PER_QUEUE_EVERY_MS);
  }

  function wait(latest: number) {
    isKnocking = false;
    setImmediate(() => (isKnocking && performance.now() < latest ? wait(latest) : serve()));
  }

  return {
    /** Call this for each new connection. Logins wait while new connections keep arriving. */
    noteConnection() {
      isKnocking = true;
    },
    add(name: string, open: () => void) {
      waiting.add(name, open);
      if (isServing) return;
      isServing = true;
      wait(performance.now() + WHILE_CONNECTIONS_ARRIVE_HANDLE_ONE_LOGIN_PER_QUEUE_EVERY_MS);
    },
  };
}
