/**
 * Everybody shares one thread. Frames of those who ask for little are handled as they come. All others wait in line, behind
 * those who ask for less: whoever keeps the gateway busy holds up nobody but themselves.
 */
import { memoryLimits } from './memoryLimits';

/** In frames, lately. No app asks for so much in everyday use. */
export const LITTLE = 20;
/** Each of them counts like so much time that others have waited longer. */
const FRAME_AS_MS = 1_000;
/** After so long it is time to look who else has come. */
const SLICE_MS = 10;
/**
 * Rounds of the event loop for each new connection, unless they take longer than that. Each round accepts only one: without them nobody
 * would come in while somebody else floods the gateway, or connects thousands of times.
 */
const FREE_ROUNDS = 10;
const MOST_FREE_MS = 40;
/** When a round with a slice takes longer than this, the others have as much time to themselves before the next slice, if they need it. */
const LONG_MS = 50;
const MOST_REST_MS = 500;
/** Nobody needed it for so long. */
const QUIET_MS = 10;

/** A frame, or the rest of the work on the one before. */
type Job = Buffer | (() => void);
type Client = {
  /** Answers whether a database still works on it. */
  handle(frame: Buffer): boolean;
  /** How much was asked for lately, in frames, with the one that is next. */
  weight(next: Buffer): number;
  /** Too much of what was begun for them is not done yet: the next one waits for `goOn`. */
  isBusy?(next: Buffer): boolean;
  /** Something waits now, or nothing any more: meanwhile nothing is read. */
  onChange(): void;
};
type Line = Client & { jobs: Job[]; dueAt: number; isWaiting: boolean; last?: () => void };

/** `flush` sends what was written meanwhile. */
export function createTurns(flush: () => void) {
  /** The last one is next. */
  const queue: Line[] = [];
  /** Those who are busy, and whether one of them may go on since the last look. */
  const held = new Set<Line>();
  let mayGoOn = false;
  let isPlanned = false;
  let isOver = false;
  /** Since the last slice somebody was served who asks for little. */
  let hasOthers = false;
  /** Since the last new connection. */
  let freeRounds = 0;

  function enqueue(line: Line) {
    const job = line.jobs[0]!;
    // What was begun is finished before the next long frame begins, or all of them would fill the memory.
    line.dueAt = performance.now() + (typeof job === 'function' ? 0 : line.weight(job) * FRAME_AS_MS);
    let [low, high] = [0, queue.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (queue[middle]!.dueAt > line.dueAt) low = middle + 1;
      else high = middle;
    }
    queue.splice(low, 0, line);
    plan();
  }

  const hasWork = () => queue.length > 0 || (mayGoOn && held.size > 0);

  function plan() {
    if (isPlanned || isOver || !hasWork()) return;
    isPlanned = true;
    setImmediate(waitRounds, performance.now() + MOST_FREE_MS);
  }

  function waitRounds(latest: number) {
    if (freeRounds && performance.now() < latest) {
      freeRounds--;
      setImmediate(waitRounds, latest);
    } else serve();
  }

  const isHeld = ({ jobs: [job], isBusy }: Line) => job instanceof Buffer && isBusy?.(job) === true;

  function serve() {
    mayGoOn = false;
    for (const line of held) if (!isHeld(line) && held.delete(line)) enqueue(line);
    serveSince(performance.now());
  }

  function serveSince(startedAt: number) {
    while (queue.length && !isOver && performance.now() < startedAt + SLICE_MS) {
      const line = queue.pop()!;
      if (isHeld(line)) {
        held.add(line);
        continue;
      }
      const job = line.jobs.shift();
      let goesOn = true;
      if (typeof job === 'function') job();
      else goesOn = job !== undefined && line.handle(job);
      if (line.jobs.length) enqueue(line);
      else leave(line);
      // Where the database is in this process, its work comes in microtasks. Their time counts, so all of them come before the next job.
      if (goesOn) return queueMicrotask(() => process.nextTick(serveSince, startedAt));
    }
    flush();
    isPlanned = false;
    if (hasWork() && !isOver) rest(startedAt);
  }

  /**
   * What was just done may have to be written, and everybody waits for that. A login takes many rounds: they must not be one slow round
   * after the other.
   */
  function rest(startedAt: number) {
    isPlanned = true;
    setImmediate(() => {
      const roundMs = performance.now() - startedAt;
      const isAlone = !hasOthers;
      hasOthers = false;
      if (roundMs < LONG_MS || isAlone) waitRounds(performance.now() + MOST_FREE_MS);
      else leaveTime(performance.now() + Math.min(roundMs, MOST_REST_MS));
    });
  }

  function leaveTime(latest: number) {
    setTimeout(() => {
      const isNeeded = hasOthers && performance.now() < latest;
      hasOthers = false;
      if (isNeeded) leaveTime(latest);
      else serve();
    }, QUIET_MS);
  }

  function leave(line: Line) {
    line.isWaiting = false;
    line.onChange();
    const { last } = line;
    line.last = undefined;
    last?.();
  }

  return {
    join(client: Client) {
      const line: Line = { ...client, jobs: [], dueAt: 0, isWaiting: false };
      let isCut = false;
      function wait(job: Job, add: 'push' | 'unshift') {
        line.jobs[add](job);
        // The rest of a frame may be what is not done yet.
        if (add === 'unshift' && held.delete(line)) enqueue(line);
        if (line.isWaiting) return;
        line.isWaiting = true;
        line.onChange();
        enqueue(line);
      }
      return {
        /** Handles the frame now or in turn. False when the client says more than it can be listened to. */
        take(frame: Buffer): boolean {
          if (isCut) return true;
          if (!line.isWaiting && line.weight(frame) < LITTLE) {
            hasOthers = true;
            line.handle(frame);
          } else wait(frame, 'push');
          return line.jobs.length <= memoryLimits.frames.most;
        },
        /** What is long is done in pieces: the next one comes before all later frames, but others may come between. */
        next(piece: () => void) {
          if (!isCut) wait(piece, 'unshift');
        },
        waits: () => line.isWaiting,
        /** The client has gone: `then` runs behind what it had sent. */
        end(then: () => void) {
          line.last = then;
          if (!line.isWaiting) leave(line);
        },
        /** Nothing that still waits is handled. */
        cut() {
          isCut = true;
          line.jobs = [];
          const at = queue.indexOf(line);
          if (at >= 0) queue.splice(at, 1);
          if (at >= 0 || held.delete(line)) leave(line);
        },
      };
    },
    /** Something was done for somebody. */
    goOn() {
      mayGoOn = true;
      plan();
    },
    /** Somebody has connected, and others may knock. */
    welcome() {
      freeRounds = FREE_ROUNDS;
      hasOthers = true;
    },
    stop() {
      isOver = true;
    },
  };
}
export type Turns = ReturnType<typeof createTurns>;
