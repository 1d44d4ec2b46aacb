/** Unfinished frames of one connection: the database still works on them. */
import type { Network } from './addresses';
import type { Intake } from './intake';
import { memoryLimits } from './memoryLimits';
import type { createTally } from './rates';

/**
 * The gateway limits on how many frames from one address the database works at the same time. For each 8 kB, a frame counts as one more,
 * because a long list in it may change thousands of rows in the database.
 */
export const RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES = 8_192;
const maxPendingFrames = ({ times }: Network) => memoryLimits.undone.most * times;

type Options = {
  address: string;
  /** For each address, on how many frames from there the database still works. */
  all: ReturnType<typeof createTally>;
  /**
   * Counts the memory of all frames of this connection on which the database still works. If each frame were counted separately, the
   * gateway would take longer to find out what uses the most memory.
   */
  memory: ReturnType<Intake['open']>;
  onDone(): void;
  onFailed(error: unknown): void;
};

export function createPendingFrames({ address, all, memory, onDone, onFailed }: Options) {
  let count = 0;
  let last = 0;
  /** `run` is called when the database has finished all frames up to number `upTo`. `frames` says on how many of these it still works. */
  let waiting: { upTo: number; frames: number; run: () => void }[] = [];

  return {
    add(answer: Promise<void>, bytes: number, frames = 1) {
      const amount = Math.floor(frames + bytes / RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES);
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
    /** On how many frames of this connection the database has begun to work so far. */
    begun: () => last,
    isAny: () => count > 0,
    /** Whether the database still works on too many frames from the client's address. */
    isCrowded: () => all.over(address, 0, maxPendingFrames) !== undefined,
    /**
     * Runs `then` when the database has finished all frames of this connection on which it works now. If there are none, runs it
     * immediately.
     */
    whenDone(then: () => void) {
      if (count) waiting.push({ upTo: last, frames: count, run: then });
      else then();
    },
  };
}
