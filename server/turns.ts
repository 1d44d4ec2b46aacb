/**
 * Decides in which order the gateway handles the frames of its clients, because all of them share one thread. Frames of clients that send
 * few are handled immediately. Those of other clients wait in a queue, in which the busiest clients come last. So a client that keeps the
 * gateway busy mainly delays itself.
 */
import { memoryLimits } from './memoryLimits';

/** If a client has sent fewer frames than this lately, its next frame is handled immediately. In everyday use, no app sends more. */
export const RECENT_FRAMES_OF_CLIENT_UNTIL_NEXT_ONES_ARE_QUEUED = 20;
/**
 * The frames of busy clients are ordered by when they arrived. For each frame that a client has sent lately, its next frame counts as if it
 * had arrived this much later.
 */
const QUEUE_CLIENT_BEHIND_OTHERS_PER_RECENT_FRAME_MS = 1_000;
/** After this much work on queued frames, the gateway reads new frames of all clients, and only then continues with the queue. */
const QUEUED_CLIENT_FRAMES_TIME_SLICE_MS = 10;
/**
 * After a new connection, no queued frames are handled for this many rounds of the event loop, unless the rounds take longer than 40 ms.
 * Each round accepts only one connection, so many others may be waiting to be accepted. Without this pause, nobody could connect while an
 * attacker keeps the queue full.
 */
const FRAME_QUEUE_PAUSE_AFTER_NEW_CONNECTION_IN_EVENT_LOOP_ROUNDS = 10;
const MAX_FRAME_QUEUE_PAUSE_AFTER_NEW_CONNECTION_MS = 40;
/**
 * If a round of the event loop with queued frames takes longer than this, the queue pauses for as long as the round took, but only while
 * other clients send frames.
 */
const MIN_EVENT_LOOP_ROUND_PAUSING_FRAME_QUEUE_MS = 50;
const MAX_FRAME_QUEUE_PAUSE_AFTER_SLOW_ROUND_MS = 500;
/**
 * While the queue of frames pauses after a slow round, it checks at this interval whether other clients still send frames. If not, the
 * pause ends.
 */
const FRAME_QUEUE_RESUME_CHECK_INTERVAL_MS = 10;

/** What waits in a client's queue: a frame, or a function that continues the work on an earlier frame. */
type Job = Buffer | (() => void);
type Client = {
  /** Handles a frame. Returns whether the database still works on it. */
  handle(frame: Buffer): boolean;
  /**
   * How many frames this client has sent lately, and the frame `next` in addition. Large frames, and those that cause much work, count as
   * several.
   */
  weight(next: Buffer): number;
  /**
   * Whether the frame `next` has to wait until `goOn` is called, because the database still works on too many frames from this client's
   * address.
   */
  isBusy?(next: Buffer): boolean;
  /**
   * Called when the first frame of this client has to wait, and when none is waiting any more. Between these calls, nothing more is read
   * from the client.
   */
  onChange(): void;
};
type QueuedClient = Client & { jobs: Job[]; dueAt: number; isWaiting: boolean; last?: () => void };

/** The answers to clients are collected while queued frames are handled. `flush` sends them. */
export function createTurns(flush: () => void) {
  /** The clients that have frames in the queue. The last client in this list comes next. */
  const queue: QueuedClient[] = [];
  /**
   * `busyLines`: clients that have to wait, because the database still works on too many frames from their address. `mayGoOn`: the database
   * has finished its work on a frame since, so one of these clients may be able to continue.
   */
  const busyLines = new Set<QueuedClient>();
  let mayGoOn = false;
  let isPlanned = false;
  let isOver = false;
  /** Whether other clients have connected or sent frames since the last check. If not, a pause of the frame queue would help nobody. */
  let hasOthers = false;
  /** For how many more rounds of the event loop the frame queue pauses after a new connection, so that further clients can connect. */
  let freeRounds = 0;

  function enqueue(line: QueuedClient) {
    const job = line.jobs[0]!;
    // A frame that the gateway has begun to handle comes before all new frames in the queue. Otherwise more and more half-handled frames
    // would use memory.
    line.dueAt =
      performance.now() +
      (typeof job === 'function' ? 0 : line.weight(job) * QUEUE_CLIENT_BEHIND_OTHERS_PER_RECENT_FRAME_MS);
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
    setImmediate(waitRounds, performance.now() + MAX_FRAME_QUEUE_PAUSE_AFTER_NEW_CONNECTION_MS);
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
    while (queue.length && !isOver && performance.now() < startedAt + QUEUED_CLIENT_FRAMES_TIME_SLICE_MS) {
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
      // With SQLite, the database works in this thread, in promise callbacks. They have to run before the next frame, so that their time
      // counts when the gateway limits how long it handles queued frames without a pause.
      if (goesOn) return queueMicrotask(() => process.nextTick(serveSince, startedAt));
    }
    flush();
    isPlanned = false;
    if (hasWork() && !isOver) pauseAfterSlowRound(startedAt);
  }

  /**
   * Pauses the frame queue after a slow round of the event loop, if other clients have sent frames meanwhile. A login needs many rounds, so
   * it would take very long if all of them were slow.
   */
  function pauseAfterSlowRound(startedAt: number) {
    isPlanned = true;
    setImmediate(() => {
      const roundMs = performance.now() - startedAt;
      const isAlone = !hasOthers;
      hasOthers = false;
      if (roundMs < MIN_EVENT_LOOP_ROUND_PAUSING_FRAME_QUEUE_MS || isAlone)
        waitRounds(performance.now() + MAX_FRAME_QUEUE_PAUSE_AFTER_NEW_CONNECTION_MS);
      else waitWhileNeeded(performance.now() + Math.min(roundMs, MAX_FRAME_QUEUE_PAUSE_AFTER_SLOW_ROUND_MS));
    });
  }

  function waitWhileNeeded(latest: number) {
    setTimeout(() => {
      const isNeeded = hasOthers && performance.now() < latest;
      hasOthers = false;
      if (isNeeded) waitWhileNeeded(latest);
      else serve();
    }, FRAME_QUEUE_RESUME_CHECK_INTERVAL_MS);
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
        // If the database still works on too many frames from a client's address, the client's next frame has to wait. But long work on an
        // earlier frame may continue, because this may end the wait.
        if (add === 'unshift' && busyLines.delete(line)) enqueue(line);
        if (line.isWaiting) return;
        line.isWaiting = true;
        line.onChange();
        enqueue(line);
      }
      return {
        /**
         * Handles a frame of this client now, or adds it to the queue. Returns false if too many frames of this client are already waiting.
         */
        take(frame: Buffer): boolean {
          if (isCut) return true;
          if (!line.isWaiting && line.weight(frame) < RECENT_FRAMES_OF_CLIENT_UNTIL_NEXT_ONES_ARE_QUEUED) {
            hasOthers = true;
            line.handle(frame);
          } else wait(frame, 'push');
          return line.jobs.length <= memoryLimits.frames.most;
        },
        /**
         * Adds the next part of long work on a frame to the queue. It comes before all later frames of this client, but frames of other
         * clients may be handled before it.
         */
        next(piece: () => void) {
          if (!isCut) wait(piece, 'unshift');
        },
        waits: () => line.isWaiting,
        /** Call this when the client has disconnected. `then` runs when all frames that it had sent are handled. */
        end(then: () => void) {
          line.last = then;
          if (!line.isWaiting) leave(line);
        },
        /** Discards all frames of this client that are still waiting. */
        cut() {
          isCut = true;
          line.jobs = [];
          const at = queue.indexOf(line);
          if (at >= 0) queue.splice(at, 1);
          if (at >= 0 || busyLines.delete(line)) leave(line);
        },
      };
    },
    /**
     * Call this when the database has finished a frame. Clients had to wait if it was working on too many frames from their address, and
     * may now continue.
     */
    goOn() {
      mayGoOn = true;
      plan();
    },
    /** Call this for each new connection. It pauses the frame queue, so that further clients can connect. */
    welcome() {
      freeRounds = FRAME_QUEUE_PAUSE_AFTER_NEW_CONNECTION_IN_EVENT_LOOP_ROUNDS;
      hasOthers = true;
    },
    stop() {
      isOver = true;
    },
  };
}
export type Turns = ReturnType<typeof createTurns>;
