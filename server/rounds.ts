import { createFairQueue } from './fairQueue';

const LONG_WORK_TIME_SLICE_MS = 2;
/**
 * After each time slice, others get ten rounds of the event loop for each millisecond of the slice, but at most four times its duration.
 */
const FREE_EVENT_LOOP_ROUNDS_PER_MS = 10;
const MAX_PAUSE_AS_MULTIPLE_OF_WORK_TIME = 4;

/**
 * Lets long work pause, so that others get their turn: names take turns, and a little is done in each round of the event loop. Each round
 * accepts only one new connection. If it also handled hundreds of requests, newcomers would wait for minutes. So long work is followed by
 * rounds of the event loop without such work. `mostFree` says how long these may take, as a multiple of the time of the work.
 */
export function createRounds(mostFree = MAX_PAUSE_AS_MULTIPLE_OF_WORK_TIME) {
  const waiting = createFairQueue<() => void>();
  let isBusy = false;

  const begin = () => next(performance.now());

  function next(startedAt: number) {
    const run = waiting.take();
    if (!run) {
      isBusy = false;
      return;
    }
    run();
    // Continues after the promise callbacks that follow from this work, so that their time counts, too.
    queueMicrotask(() => process.nextTick(goOn, startedAt));
  }

  function goOn(startedAt: number) {
    const now = performance.now();
    const tookMs = now - startedAt;
    if (tookMs < LONG_WORK_TIME_SLICE_MS) next(startedAt);
    else setImmediate(leaveRoundsFree, tookMs * FREE_EVENT_LOOP_ROUNDS_PER_MS, now + tookMs * mostFree);
  }

  function leaveRoundsFree(rounds: number, latest: number) {
    if (rounds < 1 || performance.now() > latest) begin();
    else setImmediate(leaveRoundsFree, rounds - 1, latest);
  }

  /** Resolves when it is the turn of `name`. */
  return (name: string) =>
    new Promise<void>((resolve) => {
      waiting.add(name, resolve);
      if (isBusy) return;
      isBusy = true;
      setImmediate(begin);
    });
}
export type Rounds = ReturnType<typeof createRounds>;
