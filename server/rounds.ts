import { createLanes } from './lanes';

/** For each millisecond that one of them took, and for no longer than that. */
const FREE_ROUNDS = 3;

/**
 * One thing in each round of the event loop, and whoever asks takes turns by name. A round also accepts only one new connection: if it
 * worked on hundreds of requests, nobody else would come in for minutes. So what takes long is followed by rounds without another.
 */
export function createRounds() {
  const waiting = createLanes<() => void>();
  let isBusy = false;

  function next() {
    const run = waiting.take();
    if (!run) {
      isBusy = false;
      return;
    }
    const startedAt = performance.now();
    run();
    setImmediate(() => {
      const endedAt = performance.now();
      const tookMs = endedAt - startedAt;
      rest(tookMs * FREE_ROUNDS, endedAt + tookMs);
    });
  }

  function rest(rounds: number, latest: number) {
    if (rounds < 1 || performance.now() > latest) next();
    else setImmediate(rest, rounds - 1, latest);
  }

  /** Resolves when it is this one's turn. */
  return (name: string) =>
    new Promise<void>((resolve) => {
      waiting.add(name, resolve);
      if (isBusy) return;
      isBusy = true;
      setImmediate(next);
    });
}
export type Rounds = ReturnType<typeof createRounds>;
