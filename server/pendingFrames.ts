/** Frames of one connection that are not finished, because the database still works on them. */
import type { Network } from './addresses';
import type { Intake } from './intake';
import { memoryLimits } from './memoryLimits';
import type { createTally } from './rates';

/**
 * A long frame counts as several unfinished frames: one more for every so many bytes. A long list in a frame may change thousands of rows
 * in the database.
 */
export const FRAME_COUNTS_AS_LONG_ABOVE_BYTES = 8_192;
const maxPendingFrames = ({ times }: Network) => memoryLimits.undone.most * times;

type Options = {
  address: string;
  /** How many unfinished frames each address has, on all of its connections. */
  all: ReturnType<typeof createTally>;
  /**
   * Counts the memory that all unfinished frames of this connection use together. If each frame were counted separately, the gateway would
   * take longer to find out what uses the most memory.
   */
  memory: ReturnType<Intake['open']>;
  onDone(): void;
  onFailed(error: unknown): void;
};

export function createPendingFrames({ address, all, memory, onDone, onFailed }: Options) {
  let count = 0;
  let last = 0;
  /**
   * Functions that are called when all frames up to number `upTo` are finished. `frames` says how many of these frames are still
   * unfinished.
   */
  let waiting: { upTo: number; frames: number; run: () => void }[] = [];

  return {
    add(answer: Promise<void>, bytes: number, frames = 1) {
      const amount = Math.ceil(frames + bytes / FRAME_COUNTS_AS_LONG_ABOVE_BYTES);
      memory.add(bytes);
      all.add(address, amount);
      const frame = ++last;
      count++;
      const end = () => {
        memory.less(bytes);
        all.add(address, -amount);
        count--;
        onDone();
        if (!waiting.length) return;
        for (const one of waiting) if (frame <= one.upTo) one.frames--;
        const ready = waiting.filter(({ frames }) => !frames);
        waiting = waiting.filter(({ frames }) => frames);
        for (const { run } of ready) run();
      };
      answer.then(end, (error) => {
        onFailed(error);
        end();
      });
    },
    /** How many frames of this connection the database has worked on so far, including unfinished ones. */
    begun: () => last,
    isAny: () => count > 0,
    /** Whether the client's address has too many unfinished frames. */
    isCrowded: () => all.over(address, 0, maxPendingFrames) !== undefined,
    /** Runs `then` when all frames that are unfinished now are finished. If there are none, runs it immediately. */
    whenDone(then: () => void) {
      if (count) waiting.push({ upTo: last, frames: count, run: then });
      else then();
    },
  };
}
