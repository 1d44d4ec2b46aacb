/** Everything the gateway does by the clock: one timer, so that a test can move the clock and have it done at once. */
type Chore = { ms: number; dueAt: number; run: () => unknown; isBusy: boolean };
export type Chores = {
  /** What takes longer than its pause begins again only when it is done. */
  every(ms: number, run: () => unknown): void;
  /** Does what is due. Resolves when that is done. */
  run(): Promise<void>;
  stop(): void;
};

export function createChores(now: () => number, report: (error: unknown) => void): Chores {
  const chores: Chore[] = [];

  async function finish(chore: Chore, work: Promise<unknown>) {
    chore.isBusy = true;
    await work.catch(report);
    chore.isBusy = false;
  }

  async function run() {
    const unfinished: Promise<void>[] = [];
    for (const chore of chores) {
      // A wait longer than the pause itself means that the clock was set back.
      const waitMs = chore.dueAt - now();
      if (chore.isBusy || (waitMs > 0 && waitMs <= chore.ms)) continue;
      chore.dueAt = now() + chore.ms;
      try {
        const work = chore.run();
        if (work instanceof Promise) unfinished.push(finish(chore, work));
      } catch (error) {
        report(error);
      }
    }
    await Promise.all(unfinished);
  }

  const timer = setInterval(run, 500);
  return {
    every: (ms, run) => void chores.push({ ms, dueAt: now() + ms, run, isBusy: false }),
    run,
    stop: () => clearInterval(timer),
  };
}
