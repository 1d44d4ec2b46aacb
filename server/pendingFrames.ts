/** The frames of one connection on which the database still works. */
import type { Network } from './addresses';
import type { Intake } from './intake';
import { memoryLimits } from './memoryLimits';
import type { createTally } from './rates';

/** A long frame counts as several unfinished frames, one for each so many bytes, because a long list may touch thousands of rows. */
export const LONG_FRAME_BYTES = 8_192;
const maxPendingFrames = ({ times }: Network) => memoryLimits.undone.most * times;

type Options = {
  address: string;
  /** The unfinished frames of all connections, counted by address. */
  all: ReturnType<typeof createTally>;
  /**
   * Counts the memory of all frames of this connection as one part, because finding the largest part takes longer the more parts there are.
   */
  memory: ReturnType<Intake['open']>;
  onDone(): void;
  onFailed(error: unknown): void;
};

export function createPendingFrames({ address, all, memory, onDone, onFailed }: Options) {
  let count = 0;
  let last = 0;
  /** Functions that run when the frames up to number `upTo` are finished. `frames` says how many of them are not. */
  let waiting: { upTo: number; frames: number; run: () => void }[] = [];

  return {
    add(answer: Promise<void>, bytes: number, frames = 1) {
      const amount = Math.ceil(frames + bytes / LONG_FRAME_BYTES);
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
    /** How many frames this connection has begun since its start. */
    begun: () => last,
    isAny: () => count > 0,
    /** Whether the address has too many unfinished frames. */
    isCrowded: () => all.over(address, 0, maxPendingFrames) !== undefined,
    /** Runs `then` when all present frames are finished: at once if there are none. */
    whenDone(then: () => void) {
      if (count) waiting.push({ upTo: last, frames: count, run: then });
      else then();
    },
  };
}
