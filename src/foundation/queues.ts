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
