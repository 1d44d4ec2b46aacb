/** Runs the periodic jobs of the gateway. One timer starts all of them, so that tests can move the clock and run all jobs that are due. */
type Chore = { ms: number; dueAt: number; run: () => unknown; work?: Promise<void> };
export type Chores = {
  /** Calls `run` every `ms` milliseconds. If the work takes longer than that, the next run begins when it is done. */
  every(ms: number, run: () => unknown): void;
  /** Runs all jobs that are due. Resolves when these jobs are done, and also those that were already running. */
  run(): Promise<void>;
  stop(): void;
};

export function createChores(now: () => number, report: (error: unknown) => void): Chores {
  const chores: Chore[] = [];

  async function finish(chore: Chore, work: Promise<unknown>) {
    await work.catch(report);
    chore.work = undefined;
  }

  function begin() {
    for (const chore of chores) {
      // If the next run seems to be further away than one interval, the clock was set back. Then the job runs now.
      const waitMs = chore.dueAt - now();
      if (chore.work || (waitMs > 0 && waitMs <= chore.ms)) continue;
      chore.dueAt = now() + chore.ms;
      try {
        const work = chore.run();
        if (work instanceof Promise) chore.work = finish(chore, work);
      } catch (error) {
        report(error);
      }
    }
  }
  const done = () => Promise.all(chores.map(({ work }) => work));

  const timer = setInterval(begin, 500);
  return {
    every: (ms, run) => void chores.push({ ms, dueAt: now() + ms, run }),
    async run() {
      if (chores.some(({ work }) => work)) await done();
      begin();
      await done();
    },
    stop: () => clearInterval(timer),
  };
}
