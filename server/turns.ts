/**
 * All clients share one thread. Frames of clients that ask for little are handled at once. All others wait in a queue, those of the busiest
 * clients at its end. So a client that keeps the gateway busy only delays itself.
 */
import { memoryLimits } from './memoryLimits';

/** A client that asked for fewer frames than this lately is served at once. No app asks for more in everyday use. */
export const MAX_FRAMES_OF_LIGHT_CLIENT = 20;
/** For each frame that a client asked for lately, its next frame is handled as if it had arrived a second later. */
const QUEUE_DELAY_PER_FRAME_MS = 1_000;
/**
 * After so many milliseconds of work on queued frames, the queue pauses for a round of the event loop, because other clients may have sent
 * something.
 */
const QUEUED_FRAMES_TIME_SLICE_MS = 10;
/**
 * After a new connection, so many rounds of the event loop pass before queued frames are handled, unless that takes longer than 40 ms. Each
 * round accepts only one connection. Without these rounds, nobody could connect while somebody floods the gateway, or connects thousands of
 * times.
 */
const FREE_EVENT_LOOP_ROUNDS_PER_CONNECTION = 10;
const MAX_TIME_OF_FREE_ROUNDS_MS = 40;
/**
 * If a round of the event loop with queued frames takes longer than this, the queue then pauses for as long, if other clients need the
 * time.
 */
const SLOW_EVENT_LOOP_ROUND_MS = 50;
const MAX_PAUSE_AFTER_SLOW_ROUND_MS = 500;
/** While the queue pauses for other clients, this is how often to check whether they still need the time. */
const PAUSE_CHECK_INTERVAL_MS = 10;

/** A frame, or the rest of the work on the frame before it. */
type Job = Buffer | (() => void);
type Client = {
  /** Handles a frame, and returns whether the database still works on it. */
  handle(frame: Buffer): boolean;
  /** How much this client asked for lately, in frames, including the next one. */
  weight(next: Buffer): number;
  /** True if too many frames of this client are unfinished. Then its next frame waits for `goOn`. */
  isBusy?(next: Buffer): boolean;
  /** Called when frames begin to wait, and when none waits any more. In between, nothing is read from the client. */
  onChange(): void;
};
type QueuedClient = Client & { jobs: Job[]; dueAt: number; isWaiting: boolean; last?: () => void };

/** `flush` sends what was written while frames were handled. */
export function createTurns(flush: () => void) {
  /** The clients whose frames wait. The last one in the list is served next. */
  const queue: QueuedClient[] = [];
  /** Clients that have to wait because of `isBusy`, and whether one of them might be able to go on by now. */
  const busyLines = new Set<QueuedClient>();
  let mayGoOn = false;
  let isPlanned = false;
  let isOver = false;
  /** Whether a client that asks for little was served since the last time slice. */
  let hasOthers = false;
  /** The rounds of the event loop that still have to pass after the last new connection. */
  let freeRounds = 0;

  function enqueue(line: QueuedClient) {
    const job = line.jobs[0]!;
    // The rest of a frame whose handling has begun comes before the next long frame. Otherwise unfinished frames would fill the memory.
    line.dueAt = performance.now() + (typeof job === 'function' ? 0 : line.weight(job) * QUEUE_DELAY_PER_FRAME_MS);
    let [low, high] = [0, queue.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (queue[middle]!.dueAt > line.dueAt) low = middle + 1;
      else high = middle;
    }
    queue.splice(low, 0, line);
    plan();
  }

  const hasWork = () => queue.length > 0 || (mayGoOn && busyLines.size > 0);

  function plan() {
    if (isPlanned || isOver || !hasWork()) return;
    isPlanned = true;
    setImmediate(waitRounds, performance.now() + MAX_TIME_OF_FREE_ROUNDS_MS);
  }

  function waitRounds(latest: number) {
    if (freeRounds && performance.now() < latest) {
      freeRounds--;
      setImmediate(waitRounds, latest);
    } else serve();
  }

  const isHeld = ({ jobs: [job], isBusy }: QueuedClient) => job instanceof Buffer && isBusy?.(job) === true;

  function serve() {
    mayGoOn = false;
    for (const line of busyLines) if (!isHeld(line) && busyLines.delete(line)) enqueue(line);
    serveSince(performance.now());
  }

  function serveSince(startedAt: number) {
    while (queue.length && !isOver && performance.now() < startedAt + QUEUED_FRAMES_TIME_SLICE_MS) {
      const line = queue.pop()!;
      if (isHeld(line)) {
        busyLines.add(line);
        continue;
      }
      const job = line.jobs.shift();
      let goesOn = true;
      if (typeof job === 'function') job();
      else goesOn = job !== undefined && line.handle(job);
      if (line.jobs.length) enqueue(line);
      else leave(line);
      // If the database is in this process, its work on a frame follows in microtasks. These have to run before the next frame, so that
      // their time counts, too.
      if (goesOn) return queueMicrotask(() => process.nextTick(serveSince, startedAt));
    }
    flush();
    isPlanned = false;
    if (hasWork() && !isOver) pauseAfterSlowRound(startedAt);
  }

  /**
   * Pauses after a slow round of the event loop. What was just done may have to be written to the disk, and everybody waits for that. A
   * login takes many rounds, so these must not all be slow.
   */
  function pauseAfterSlowRound(startedAt: number) {
    isPlanned = true;
    setImmediate(() => {
      const roundMs = performance.now() - startedAt;
      const isAlone = !hasOthers;
      hasOthers = false;
      if (roundMs < SLOW_EVENT_LOOP_ROUND_MS || isAlone) waitRounds(performance.now() + MAX_TIME_OF_FREE_ROUNDS_MS);
      else waitWhileNeeded(performance.now() + Math.min(roundMs, MAX_PAUSE_AFTER_SLOW_ROUND_MS));
    });
  }

  function waitWhileNeeded(latest: number) {
    setTimeout(() => {
      const isNeeded = hasOthers && performance.now() < latest;
      hasOthers = false;
      if (isNeeded) waitWhileNeeded(latest);
      else serve();
    }, PAUSE_CHECK_INTERVAL_MS);
  }

  function leave(line: QueuedClient) {
    line.isWaiting = false;
    line.onChange();
    const { last } = line;
    line.last = undefined;
    last?.();
  }

  return {
    join(client: Client) {
      const line: QueuedClient = { ...client, jobs: [], dueAt: 0, isWaiting: false };
      let isCut = false;
      function wait(job: Job, add: 'push' | 'unshift') {
        line.jobs[add](job);
        // A busy client may go on with the rest of a frame, because that may be the unfinished work for which it waits.
        if (add === 'unshift' && busyLines.delete(line)) enqueue(line);
        if (line.isWaiting) return;
        line.isWaiting = true;
        line.onChange();
        enqueue(line);
      }
      return {
        /** Handles a frame of this client now, or queues it. Returns false if too many frames of the client wait. */
        take(frame: Buffer): boolean {
          if (isCut) return true;
          if (!line.isWaiting && line.weight(frame) < MAX_FRAMES_OF_LIGHT_CLIENT) {
            hasOthers = true;
            line.handle(frame);
          } else wait(frame, 'push');
          return line.jobs.length <= memoryLimits.frames.most;
        },
        /**
         * Queues the next part of long work on a frame. It comes before all later frames of this client, but other clients may be served in
         * between.
         */
        next(piece: () => void) {
          if (!isCut) wait(piece, 'unshift');
        },
        waits: () => line.isWaiting,
        /** The client has disconnected. `then` runs after everything that it had sent is handled. */
        end(then: () => void) {
          line.last = then;
          if (!line.isWaiting) leave(line);
        },
        /** Discards all frames of this client that still wait. */
        cut() {
          isCut = true;
          line.jobs = [];
          const at = queue.indexOf(line);
          if (at >= 0) queue.splice(at, 1);
          if (at >= 0 || busyLines.delete(line)) leave(line);
        },
      };
    },
    /** Call this when the database has finished something, so that busy clients can go on. */
    goOn() {
      mayGoOn = true;
      plan();
    },
    /** Call this for each new connection, because more may be waiting to be accepted. */
    welcome() {
      freeRounds = FREE_EVENT_LOOP_ROUNDS_PER_CONNECTION;
      hasOthers = true;
    },
    stop() {
      isOver = true;
    },
  };
}
export type Turns = ReturnType<typeof createTurns>;
