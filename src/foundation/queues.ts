/** Runs jobs one after the other. One that fails does so for its own caller only. */
export function createQueue(): <T>(job: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (job) => {
    const run = last.then(job, job);
    last = run;
    return run;
  };
}

/** Work under one name runs one after the other, in the order in which it was asked for; what bears other names goes on beside it. */
export function createQueues() {
  const last = new Map<string, Promise<unknown>>();
  return <T>(name: string, work: () => Promise<T>): Promise<T> => {
    const run = last.get(name)?.then(work, work) ?? work();
    last.set(name, run);
    const end = () => last.get(name) === run && last.delete(name);
    run.then(end, end);
    return run;
  };
}

/** One job after the other, too, but of those that wait the one with the lowest rank is next. */
export function createRankedQueue() {
  const waiting: { rank: number; run(): Promise<unknown> }[] = [];
  let isBusy = false;
  async function runAll() {
    isBusy = true;
    for (let next = waiting.shift(); next; next = waiting.shift()) await next.run();
    isBusy = false;
  }
  return <T>(rank: number, job: () => Promise<T>): Promise<T> =>
    new Promise((resolve, reject) => {
      const behind = waiting.findIndex((other) => other.rank > rank);
      waiting.splice(behind < 0 ? waiting.length : behind, 0, { rank, run: () => job().then(resolve, reject) });
      if (!isBusy) void runAll();
    });
}
