/** The frames of one connection on which the database still works. */
import type { Network } from './addresses';
import type { Intake } from './intake';
import { memoryLimits } from './memoryLimits';
import type { createTally } from './rates';

/** Before a frame was read, so many bytes let expect the work of one more: a long list may touch thousands of rows. */
export const BYTES_AS_LONG = 8_192;
const mostUndone = ({ times }: Network) => memoryLimits.undone.most * times;

type Options = {
  address: string;
  /** Those of all connections. */
  all: ReturnType<typeof createTally>;
  /** One part for all of this connection: thousands of them would be looked through for each one that has to go. */
  memory: ReturnType<Intake['open']>;
  onDone(): void;
  onFailed(error: unknown): void;
};

export function createUndone({ address, all, memory, onDone, onFailed }: Options) {
  let count = 0;
  let last = 0;
  /** Each waits for so many of the frames up to its own place. */
  let waiting: { upTo: number; frames: number; run: () => void }[] = [];

  return {
    add(answer: Promise<void>, bytes: number, frames = 1) {
      const amount = Math.ceil(frames + bytes / BYTES_AS_LONG);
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
    /** How many there have ever been. */
    begun: () => last,
    isAny: () => count > 0,
    /** There are too many from this address. */
    isCrowded: () => all.over(address, 0, mostUndone) !== undefined,
    /** Runs once those that are there by now are done: at once where there are none. */
    whenDone(then: () => void) {
      if (count) waiting.push({ upTo: last, frames: count, run: then });
      else then();
    },
  };
}
