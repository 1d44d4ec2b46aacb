/** The clock of the crypto worker, replaceable in tests. */
export type Clock = {
  now(): number;
  /** Calls `run` once after `ms` milliseconds. Returns a function that cancels this. */
  after(ms: number, run: () => void): () => void;
};

export const systemClock: Clock = {
  now: () => Date.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  },
};

export const wait = (clock: Clock, ms: number): Promise<void> =>
  new Promise((resolve) => void clock.after(ms, resolve));
