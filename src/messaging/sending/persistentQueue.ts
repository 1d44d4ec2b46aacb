/**
 * Work that waits for the gateway and survives a reload: a stored map from message id to job, shared by all tabs.
 * Jobs are run by one tab at a time.
 */
import type { Kv, KvChanges } from '../../device/kv';
import type { WaitingKvKey } from '../../device/persistedNames';
import { readFields, readNumber } from '../../foundation/readers';
import type { Did, MessageId } from '../../foundation/records';

export type QueueJob = {
  /** That of the message in its conversation. */
  id: MessageId;
  conversationId: Did;
  attempts: number;
  /** What was created first leaves first. */
  createdAt: number;
  lastAttemptAt?: number;
};

export type Jobs<J> = Record<string, J>;
export type NewJob<J extends QueueJob> = J extends QueueJob
  ? Omit<J, 'attempts' | 'createdAt' | 'lastAttemptAt'>
  : never;

export type QueueDeps = { kv: Kv; now(): number; locks?: LockManager };

/** Only the fields of every job are checked; an owner checks its own when it uses them. */
const isJob = (value: unknown): boolean => {
  const fields = readFields(value);
  return [fields?.id, fields?.attempts, fields?.createdAt].every((field) => readNumber(field) !== undefined);
};

const readJobs = <J>(stored: unknown): Jobs<J> =>
  Object.fromEntries(Object.entries(readFields(stored) ?? {}).filter(([, job]) => isJob(job))) as Jobs<J>;

/** `settle` has the last word on a new job, as when another one has its id. */
export function createPersistentQueue<J extends QueueJob>(
  key: WaitingKvKey,
  { kv, now, locks }: QueueDeps,
  settle: (job: NewJob<J>, jobs: Jobs<J>) => NewJob<J> = (job) => job,
) {
  let isRunning = false;

  /**
   * `change` works on the stored jobs themselves. Whatever it does is written whole or not at all, and with it the records
   * `beside` the queue, to which `change` may add.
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

  /** Behind all others, though the clock may have been set back since. */
  function newJob(job: NewJob<J>, jobs: Jobs<J>): J {
    const createdAt = Math.max(now(), ...Object.values(jobs).map((other) => other.createdAt + 1));
    return { ...settle(job, jobs), attempts: 0, createdAt } as unknown as J;
  }

  /** Oldest first. */
  async function readAll(): Promise<J[]> {
    const stored = await kv.get(key);
    return Object.values(readJobs<J>(stored)).sort((a, b) => a.createdAt - b.createdAt || a.id - b.id);
  }

  /** A store that cannot be read looks empty: nothing is sent, and nothing lost. */
  const getAll = (): Promise<J[]> => readAll().catch(() => []);

  /** Nothing when this tab is at it, or another one, unless this one `waits` for its turn. */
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

    /** One after the other, each as it is by then: the one before it may have taken minutes. */
    async *oneByOne(): AsyncGenerator<J> {
      for (const { id } of await getAll()) {
        const job = (await getAll()).find((entry) => entry.id === id);
        if (job) yield job;
      }
    },

    /**
     * Makes of one `pass` through the queue a function that anybody may call at any time. One tab at a time is at it; the others wait
     * for their turn, in case it is closed, and then look again.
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

    /** Takes the place of a job with the same id. */
    enqueue: (job: NewJob<J>, beside?: KvChanges): Promise<J> =>
      update((jobs) => {
        const stored = newJob(job, jobs);
        jobs[stored.id] = stored;
        return stored;
      }, beside),

    /**
     * Goes on with a job that was in another queue until now, in one step: whenever the page ends, it is in one of them. What lay
     * beside it there under its id goes. Null when it was taken back meanwhile.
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

    /** Answers the job that was removed, if there was one. */
    dequeue: (id: MessageId, beside?: KvChanges): Promise<J | undefined> =>
      update((jobs) => {
        const job = jobs[id];
        delete jobs[id];
        return job;
      }, beside),

    clear: (): Promise<void> => kv.delete(key),

    /** Makes one job, or all, due at once. */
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
