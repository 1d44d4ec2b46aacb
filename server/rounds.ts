import { createLanes } from './lanes';

const SLICE_MS = 2;
/** Others get so many rounds for each millisecond that a slice took, unless they take longer than so many slices. */
const FREE_ROUNDS = 10;
const MOST_FREE = 4;

/**
 * A little in each round of the event loop, and whoever asks takes turns by name. A round also accepts only one new connection: if it
 * worked on hundreds of requests, nobody else would come in for minutes. So what takes long is followed by rounds without any.
 * `mostFree`: how much longer than the work before them these may take.
 */
export function createRounds(mostFree = MOST_FREE) {
  const waiting = createLanes<() => void>();
  let isBusy = false;

  const begin = () => next(performance.now());

  function next(startedAt: number) {
    const run = waiting.take();
    if (!run) {
      isBusy = false;
      return;
    }
    run();
    // Behind all that follows from it at once, whose time counts.
    queueMicrotask(() => process.nextTick(goOn, startedAt));
  }

  function goOn(startedAt: number) {
    const now = performance.now();
    const tookMs = now - startedAt;
    if (tookMs < SLICE_MS) next(startedAt);
    else setImmediate(rest, tookMs * FREE_ROUNDS, now + tookMs * mostFree);
  }

  function rest(rounds: number, latest: number) {
    if (rounds < 1 || performance.now() > latest) begin();
    else setImmediate(rest, rounds - 1, latest);
  }

  /** Resolves when it is this one's turn. */
  return (name: string) =>
    new Promise<void>((resolve) => {
      waiting.add(name, resolve);
      if (isBusy) return;
      isBusy = true;
      setImmediate(begin);
    });
}
export type Rounds = ReturnType<typeof createRounds>;
