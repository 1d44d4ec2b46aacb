/**
 * Runs everything that uses the keys, one task at a time. Tasks are synchronous. Waiting tasks run in short batches
 * that share one write to the database, and a task's result is returned only after that write. So a crash cannot undo
 * anything that has already left the worker.
 */
import type { Did } from '../foundation/records';
import type { CryptoEngine } from './core/CryptoEngine';
import { LeadershipLost, type StateStep, type Term } from './stateStore';

export type EngineState = {
  engine: CryptoEngine;
  /**
   * If this tab was leading when it loaded this state: identifies the period in which it leads. Null if another tab was
   * leading then.
   */
  term: Term | null;
  spkRotatedAt: number;
};

/**
 * Several crypto tasks share one write to the database. Besides the changed keys and sessions, it stores `unsaved`: the messages that they
 * have decrypted and that the page has not stored yet.
 */
export type Batch = { unsaved: Map<string, string> };
export type EngineTask<T> = (state: EngineState, batch: Batch) => T;

export type TaskKind = {
  /** The task needs the newest state, which only the leading tab has. In other tabs, the task fails with `LeadershipLost`. */
  leads?: boolean;
  /**
   * Tasks with a lower number run first; 0 is the default. The user's own actions come before waiting messages, and
   * messages of friends before those of strangers.
   */
  priority?: number;
  /**
   * The sender of the message that this task decrypts. If one sender's messages take long, those of other senders with
   * the same priority go first.
   */
  from?: Did;
};

const LOWEST_CRYPTO_TASK_PRIORITY = 5;

type Job = {
  task: EngineTask<unknown>;
  leads: boolean;
  from: Did | undefined;
  resolve(value: unknown): void;
  reject(error: unknown): void;
};

type Deps = {
  now(): number;
  /** Identifies the period in which this tab is leading now; null while another tab leads. */
  term(): Term | null;
  /** Reads the stored state of the crypto engine. */
  load(): Promise<EngineState>;
  persist(term: Term, step: StateStep): Promise<void>;
  /** Called when the changes could not be stored because another tab leads. */
  lost(): void;
};

/**
 * The limits of one batch of crypto tasks. Many tasks should share one write to the database, but the user must not
 * notice the wait.
 */
const MAX_CRYPTO_WORK_PER_DATABASE_WRITE_MS = 10;
const MAX_CRYPTO_TASKS_PER_DATABASE_WRITE = 50;

export type SerialScheduler = ReturnType<typeof createSerialScheduler>;

export function createSerialScheduler({ now, term, load, persist, lost }: Deps) {
  const queues = Array.from({ length: LOWEST_CRYPTO_TASK_PRIORITY + 1 }, (): Job[] => []);
  const replacements: (() => Promise<void>)[] = [];
  let state: EngineState | null = null;
  let running = false;

  async function run() {
    if (running) return;
    running = true;
    for (;;) {
      const replace = replacements.shift();
      if (replace) await replace();
      else if (queues.some((lane) => lane.length)) await runBatch();
      else break;
    }
    running = false;
  }

  async function runBatch() {
    const current = term();
    if (!state || (current && state.term !== current)) {
      try {
        state = await load();
      } catch (error) {
        for (const job of queues.flatMap((lane) => lane.splice(0))) job.reject(error);
        return;
      }
    }
    const { engine } = state;
    const batch: Batch = { unsaved: new Map() };
    const settle: (() => void)[] = [];
    const started: Job[] = [];
    const spkRotatedAt = state.spkRotatedAt;
    const end = now() + MAX_CRYPTO_WORK_PER_DATABASE_WRITE_MS;
    const queue = queues.find(({ length }) => length) ?? [];
    while (started.length < MAX_CRYPTO_TASKS_PER_DATABASE_WRITE && now() < end) {
      const job = queue.shift();
      if (!job) break;
      if (job.leads && (!state.term || state.term !== term())) {
        job.reject(new LeadershipLost());
        continue;
      }
      started.push(job);
      try {
        const value = job.task(state, batch);
        settle.push(() => job.resolve(value));
      } catch (error) {
        settle.push(() => job.reject(error));
      }
    }
    const from = started.at(-1)?.from;
    if (from && now() >= end) queue.sort((one, other) => Number(one.from === from) - Number(other.from === from));

    // Check that this tab still leads, even if the task failed: a tab that has lost the lead has an outdated state, and
    // may have refused a valid message.
    if (state.term && started.some((job) => job.leads)) {
      try {
        await persist(state.term, {
          changes: engine.take_changes(),
          unsaved: batch.unsaved,
          spkRotatedAt: state.spkRotatedAt === spkRotatedAt ? undefined : state.spkRotatedAt,
        });
      } catch (error) {
        // The crypto engine in memory now has changes that the database lacks. So the next task loads the engine from the database again.
        state = null;
        if (error instanceof LeadershipLost) lost();
        for (const job of started) job.reject(error);
        return;
      }
    }
    for (const answer of settle) answer();
  }

  return {
    schedule<T>(task: EngineTask<T>, kind: TaskKind = {}): Promise<T> {
      return new Promise<T>((resolve, reject) => {
        const { leads = false, from } = kind;
        const job: Job = { task, leads, from, resolve: resolve as Job['resolve'], reject };
        queues[Math.min(kind.priority ?? 0, LOWEST_CRYPTO_TASK_PRIORITY)]!.push(job);
        void run();
      });
    },
    /**
     * Replaces the whole state of the crypto engine, when the worker starts and when the account changes. All other
     * tasks wait until the new state is loaded.
     */
    replaceState<T>(make: () => Promise<{ state: EngineState; result: T }>): Promise<T> {
      return new Promise((resolve, reject) => {
        replacements.push(async () => {
          state = null;
          try {
            const made = await make();
            state = made.state;
            resolve(made.result);
          } catch (error) {
            reject(error);
          }
        });
        void run();
      });
    },
  };
}
