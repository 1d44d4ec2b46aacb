import { createFairQueue } from './fairQueue';

const GATEWAY_SERVES_OTHERS_AFTER_WORKING_FOR_MS = 2;
/**
 * After each time slice of long work, other work gets this many rounds of the event loop for each millisecond of the slice. These rounds
 * end early if they take more than four times as long as the slice.
 */
const EVENT_LOOP_ROUNDS_FOR_OTHER_CLIENTS_PER_MS_OF_LONG_WORK = 10;
const MAX_LONG_TASK_PAUSE_RELATIVE_TO_TIME_SLICE = 4;

/**
 * Divides long work, so that other clients are served in between. Each piece of work waits for its turn under a name, such as that of a
 * network, and the names take turns. After a short time slice, some rounds of the event loop follow without such work. This is necessary
 * because each round accepts only one new connection: if hundreds of requests were handled in each, new clients would wait for minutes.
 * `mostFree` says for how long the work may pause, as a multiple of the time that it took.
 */
export function createRounds(mostFree = MAX_LONG_TASK_PAUSE_RELATIVE_TO_TIME_SLICE) {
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
    // A piece of work may continue in promise callbacks. Look at the clock only after these, so that their time counts, too.
    queueMicrotask(() => process.nextTick(goOn, startedAt));
  }

  function goOn(startedAt: number) {
    const now = performance.now();
    const tookMs = now - startedAt;
    if (tookMs < GATEWAY_SERVES_OTHERS_AFTER_WORKING_FOR_MS) next(startedAt);
    else
      setImmediate(
        leaveRoundsFree,
        tookMs * EVENT_LOOP_ROUNDS_FOR_OTHER_CLIENTS_PER_MS_OF_LONG_WORK,
        now + tookMs * mostFree,
      );
  }

  function leaveRoundsFree(rounds: number, latest: number) {
    if (rounds < 1 || performance.now() > latest) begin();
    else setImmediate(leaveRoundsFree, rounds - 1, latest);
  }

  /** Returns a promise that resolves when a piece of work may begin. `name` says for whom it is done, such as a network. */
  return (name: string) =>
    new Promise<void>((resolve) => {
      waiting.add(name, resolve);
      if (isBusy) return;
      isBusy = true;
      setImmediate(begin);
    });
}
export type Rounds = ReturnType<typeof createRounds>;
