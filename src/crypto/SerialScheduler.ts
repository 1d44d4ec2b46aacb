/**
 * Everything that touches the keys runs here, one task after the other. Tasks are synchronous: those that wait run in
 * short batches which share one store step, and each gets its answer only after that step has committed. So nothing
 * leaves the worker that a crash could take back.
 */
import type { Did } from '../foundation/records';
import type { CryptoEngine } from './core/CryptoEngine';
import { LeadershipLost, type StateStep, type Term } from './stateStore';

export type EngineState = {
  engine: CryptoEngine;
  /** The leadership under which it was loaded; null when this tab only followed. */
  term: Term | null;
  spkRotatedAt: number;
};

/** What a task stores besides the engine's changes. */
export type Batch = { unsaved: Map<string, string> };
export type EngineTask<T> = (state: EngineState, batch: Batch) => T;

export type TaskKind = {
  /** Needs the newest state: fails with `LeadershipLost` when another tab leads. */
  leads?: boolean;
  /**
   * Who goes first, from 0: mail that has waited must not hold up what the user does now, nor what strangers send the mail of friends.
   */
  patience?: number;
  /** Who wrote the letter that is opened: people who stand alike take turns when theirs take long. */
  from?: Did;
};

const MOST_PATIENCE = 5;

type Job = {
  task: EngineTask<unknown>;
  leads: boolean;
  from: Did | undefined;
  resolve(value: unknown): void;
  reject(error: unknown): void;
};

type Deps = {
  now(): number;
  /** The term in which this tab leads; null while it follows. */
  term(): Term | null;
  /** Reads the stored state. */
  load(): Promise<EngineState>;
  persist(term: Term, step: StateStep): Promise<void>;
  /** A store step found that another tab leads. */
  lost(): void;
};

/** Enough to share a store step among many, little enough that what the user does meanwhile waits unnoticed. */
const BATCH_MS = 10;
const BATCH_SIZE = 50;

export type SerialScheduler = ReturnType<typeof createSerialScheduler>;

export function createSerialScheduler({ now, term, load, persist, lost }: Deps) {
  const lanes = Array.from({ length: MOST_PATIENCE + 1 }, (): Job[] => []);
  const replacements: (() => Promise<void>)[] = [];
  let state: EngineState | null = null;
  let running = false;

  async function run() {
    if (running) return;
    running = true;
    for (;;) {
      const replace = replacements.shift();
      if (replace) await replace();
      else if (lanes.some((lane) => lane.length)) await runBatch();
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
        for (const job of lanes.flatMap((lane) => lane.splice(0))) job.reject(error);
        return;
      }
    }
    const { engine } = state;
    const batch: Batch = { unsaved: new Map() };
    const settle: (() => void)[] = [];
    const started: Job[] = [];
    const spkRotatedAt = state.spkRotatedAt;
    const end = now() + BATCH_MS;
    const lane = lanes.find(({ length }) => length) ?? [];
    while (started.length < BATCH_SIZE && now() < end) {
      const job = lane.shift();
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
    if (from && now() >= end) lane.sort((one, other) => Number(one.from === from) - Number(other.from === from));

    // Failures too are reported only while this tab leads: the state that refused a message may have been an old one.
    if (state.term && started.some((job) => job.leads)) {
      try {
        await persist(state.term, {
          changes: engine.take_changes(),
          unsaved: batch.unsaved,
          spkRotatedAt: state.spkRotatedAt === spkRotatedAt ? undefined : state.spkRotatedAt,
        });
      } catch (error) {
        // The engine is ahead of what is stored.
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
        lanes[Math.min(kind.patience ?? 0, MOST_PATIENCE)]!.push(job);
        void run();
      });
    },
    /** Serves the start and a change of account: everything else waits until the new state is there. */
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
