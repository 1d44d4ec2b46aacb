/** Creates a queue that runs async jobs one after the other. A job that fails does not stop the next ones. */
export function createQueue(): <T>(job: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  return (job) => {
    const run = last.then(job, job);
    last = run;
    return run;
  };
}

/** Creates named queues. Jobs with the same name run one after the other, and jobs with different names at the same time. */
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

/** Creates a queue that runs one async job at a time. The next job is always the waiting one with the lowest rank. */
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
