/** Everything the gateway does by the clock: one timer, so that a test can move the clock and have it done at once. */
export type Chores = { every(ms: number, run: () => void): void; run(): void; stop(): void };

export function createChores(now: () => number, report: (error: unknown) => void): Chores {
  const chores: { ms: number; dueAt: number; run: () => void }[] = [];
  const run = () => {
    for (const chore of chores) {
      // A wait longer than the pause itself means that the clock was set back.
      const waitMs = chore.dueAt - now();
      if (waitMs > 0 && waitMs <= chore.ms) continue;
      chore.dueAt = now() + chore.ms;
      try {
        chore.run();
      } catch (error) {
        report(error);
      }
    }
  };
  const timer = setInterval(run, 500);
  return {
    every: (ms, run) => void chores.push({ ms, dueAt: now() + ms, run }),
    run,
    stop: () => clearInterval(timer),
  };
}
