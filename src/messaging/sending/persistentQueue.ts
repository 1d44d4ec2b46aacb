/**
 * A queue of jobs that wait for the gateway and survive a reload. It is stored as a map from message id to job. All tabs share the queue,
 * and one tab at a time works on it.
 */
import type { Kv, KvChanges } from '../../device/kv';
import type { WaitingKvKey } from '../../device/persistedNames';
import { readFields, readNumber } from '../../foundation/readers';
import type { Did, MessageId } from '../../foundation/records';

export type QueueJob = {
  /** The id of the message that the job has to send. */
  id: MessageId;
  conversationId: Did;
  attempts: number;
  /** The time at which the job was created. The oldest job runs first. */
  createdAt: number;
  lastAttemptAt?: number;
};

export type Jobs<J> = Record<string, J>;
export type NewJob<J extends QueueJob> = J extends QueueJob
  ? Omit<J, 'attempts' | 'createdAt' | 'lastAttemptAt'>
  : never;

export type QueueDeps = { kv: Kv; now(): number; locks?: LockManager };

/** Whether a stored value has the fields that the jobs of all queues have. Further fields are checked by the code that uses them. */
const isJob = (value: unknown): boolean => {
  const fields = readFields(value);
  return [fields?.id, fields?.attempts, fields?.createdAt].every((field) => readNumber(field) !== undefined);
};

const readJobs = <J>(stored: unknown): Jobs<J> =>
  Object.fromEntries(Object.entries(readFields(stored) ?? {}).filter(([, job]) => isJob(job))) as Jobs<J>;

/**
 * `adjustNew` is called before a new job is stored. It can change the new job and the waiting ones, for example if the new one replaces
 * one of these.
 */
export function createPersistentQueue<J extends QueueJob>(
  key: WaitingKvKey,
  { kv, now, locks }: QueueDeps,
  adjustNew: (job: NewJob<J>, jobs: Jobs<J>) => NewJob<J> = (job) => job,
) {
  let isRunning = false;

  /**
   * Changes the stored jobs. `change` gets the jobs and modifies them. `beside`: other records that are written in the same transaction.
   * `change` may add to them.
   */
  async function update<T>(change: (jobs: Jobs<J>) => T, beside: KvChanges = []): Promise<T> {
    let result!: T;
    await kv.updateMany([key], (records) => {
      const jobs = readJobs<J>(records.get(key));
      result = change(jobs);
      return [[key, jobs], ...beside];
    });
    return result;
  }

  /** A new job gets the last place in the queue, even if the clock was set back. */
  function newJob(job: NewJob<J>, jobs: Jobs<J>): J {
    const createdAt = Math.max(now(), ...Object.values(jobs).map((other) => other.createdAt + 1));
    return { ...adjustNew(job, jobs), attempts: 0, createdAt } as unknown as J;
  }

  /** All jobs of the queue, oldest first. Rejects if they cannot be read. */
  async function readAll(): Promise<J[]> {
    const stored = await kv.get(key);
    return Object.values(readJobs<J>(stored)).sort((a, b) => a.createdAt - b.createdAt || a.id - b.id);
  }

  /** All jobs of the queue, oldest first. Resolves with an empty list if they cannot be read, so that they are simply not sent for now. */
  const getAll = (): Promise<J[]> => readAll().catch(() => []);

  /**
   * Runs `work`, unless other work of this queue is still running. If that runs in this tab, returns null. If it runs in another tab, also
   * returns null or, with `waits`, waits until it has ended, and then runs `work`.
   */
  async function exclusively<T>(work: () => Promise<T>, waits = false): Promise<T | null> {
    if (isRunning) return null;
    isRunning = true;
    try {
      if (!locks) return await work();
      return await locks.request(key, { ifAvailable: !waits }, (lock) => (lock ? work() : null));
    } finally {
      isRunning = false;
    }
  }

  return {
    update,
    readAll,
    getAll,
    exclusively,

    /** Yields the jobs of the queue one after the other. Each is read again, because the job before it may have taken minutes. */
    async *oneByOne(): AsyncGenerator<J> {
      for (const { id } of await getAll()) {
        const job = (await getAll()).find((entry) => entry.id === id);
        if (job) yield job;
      }
    },

    /**
     * Returns a function that runs `pass`, and that can be called at any time. Only one tab at a time runs `pass`. Other tabs that want
     * to run it wait and then do so too, because the first tab may have been closed before it had finished.
     */
    createFlush(pass: () => Promise<void>): () => Promise<void> {
      let running: Promise<void> | null = null;
      let isWanted = false;
      async function passAgain() {
        while (isWanted) {
          isWanted = false;
          await pass();
        }
      }
      return function flush() {
        isWanted = true;
        running ??= exclusively(passAgain, true)
          .catch((error) => console.warn(`[${key}] not sent yet`, error))
          .then(() => {
            running = null;
            if (isWanted) void flush();
          });
        return running;
      };
    },

    async getPendingCount(conversationId?: Did): Promise<number> {
      const jobs = await getAll();
      return conversationId ? jobs.filter((job) => job.conversationId === conversationId).length : jobs.length;
    },

    /** Adds a job to the queue. It replaces a job with the same id. */
    enqueue: (job: NewJob<J>, beside?: KvChanges): Promise<J> =>
      update((jobs) => {
        const stored = newJob(job, jobs);
        jobs[stored.id] = stored;
        return stored;
      }, beside),

    /**
     * Moves a job from another queue into this one, in one transaction, so that the job is always in one of them. Also deletes the
     * separate record that the other queue may have for this job. Returns null if the job was removed meanwhile.
     */
    async takeOver(job: NewJob<J>, from: WaitingKvKey): Promise<J | null> {
      let taken: J | null = null;
      await kv.updateMany([key, from], (records) => {
        const { [job.id]: before, ...others } = readJobs(records.get(from));
        const jobs = readJobs<J>(records.get(key));
        taken = before ? newJob(job, jobs) : null;
        if (!taken) return [];
        return [
          [key, { ...jobs, [taken.id]: taken }],
          [from, others],
          [`${from}:${job.id}`, null],
        ];
      });
      return taken;
    },

    /** Removes a job from the queue, and returns it if it was there. */
    dequeue: (id: MessageId, beside?: KvChanges): Promise<J | undefined> =>
      update((jobs) => {
        const job = jobs[id];
        delete jobs[id];
        return job;
      }, beside),

    clear: (): Promise<void> => kv.delete(key),

    /** Forgets the failed attempts of one job, or of all jobs, so that they are tried again immediately. */
    resetAttempts: (id?: MessageId): Promise<void> =>
      update((jobs) => {
        for (const job of Object.values(jobs)) {
          if (id !== undefined && job.id !== id) continue;
          job.attempts = 0;
          delete job.lastAttemptAt;
        }
      }),
  };
}

export type PersistentQueue<J extends QueueJob> = ReturnType<typeof createPersistentQueue<J>>;
