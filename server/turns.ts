/**
 * Everybody shares one thread. Frames of those who ask for little are handled as they come. All others wait in line, and each
 * time those go first who have asked for least: whoever keeps the gateway busy holds up nobody but themselves.
 */

/** In frames, lately. No app asks for so much in everyday use. */
const LITTLE = 20;
/** After so long it is time to look who else has come. */
const SLICE_MS = 10;
/** No client of ours has so much to say at once. */
const MOST_WAITING = 1_000;

/** A frame, or the rest of the work on the one before. */
type Job = Buffer | (() => void);
type Client = {
  handle(frame: Buffer): void;
  /** How much was asked for lately, in frames, with the job that is next. */
  weight(next: Job): number;
  /** Something waits now, or nothing any more: meanwhile nothing is read. */
  onChange(): void;
};
type Line = Client & { jobs: Job[]; last?: () => void };

/** `flush` sends what was written meanwhile. */
export function createTurns(flush: () => void) {
  const waiting = new Set<Line>();
  let isPlanned = false;
  let isOver = false;

  function plan() {
    if (isPlanned || isOver) return;
    isPlanned = true;
    setImmediate(serve);
  }

  function serve() {
    isPlanned = false;
    const endsAt = performance.now() + SLICE_MS;
    const hasTime = () => performance.now() < endsAt && !isOver;
    const lines = Array.from(waiting, (line) => ({ line, weight: line.weight(line.jobs[0]!) }));
    lines.sort((a, b) => a.weight - b.weight);
    for (const { line } of lines) {
      while (line.jobs.length && hasTime()) {
        const job = line.jobs.shift()!;
        if (typeof job === 'function') job();
        else line.handle(job);
      }
      if (line.jobs.length) break;
      waiting.delete(line);
      line.onChange();
      finish(line);
    }
    flush();
    if (waiting.size) plan();
  }

  function finish(line: Line) {
    const { last } = line;
    line.last = undefined;
    last?.();
  }

  return {
    join(client: Client) {
      const line: Line = { ...client, jobs: [] };
      let isCut = false;
      function wait(job: Job, add: 'push' | 'unshift') {
        line.jobs[add](job);
        if (waiting.has(line)) return;
        waiting.add(line);
        line.onChange();
        plan();
      }
      return {
        /** Handles the frame now or in turn. False when the client says more than it can be listened to. */
        take(frame: Buffer): boolean {
          if (isCut) return true;
          if (!line.jobs.length && line.weight(frame) < LITTLE) line.handle(frame);
          else wait(frame, 'push');
          return line.jobs.length <= MOST_WAITING;
        },
        /** What is long is done in pieces: the next one comes before all later frames, but others may come between. */
        next(piece: () => void) {
          if (!isCut) wait(piece, 'unshift');
        },
        waits: () => line.jobs.length > 0,
        /** The client has gone: `then` runs behind what it had sent. */
        end(then: () => void) {
          line.last = then;
          if (!line.jobs.length) finish(line);
        },
        /** Nothing that still waits is handled. */
        cut() {
          isCut = true;
          line.jobs = [];
          waiting.delete(line);
          finish(line);
        },
      };
    },
    stop() {
      isOver = true;
    },
  };
}
export type Turns = ReturnType<typeof createTurns>;
