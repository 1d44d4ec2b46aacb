/**
 * The gateway's database. Changes run at once, inside a transaction that stays open for a few milliseconds and is then
 * written for all of them together: one wait for the disk serves every client that wrote meanwhile. Whoever promises
 * something to a client does so in `afterCommit`, so that no promise outlives a kill or a power cut.
 */
import Database from 'better-sqlite3';
import { schema } from './schema';

export type Store = {
  /** A statement that changes something. */
  write(sql: string): (...values: unknown[]) => void;
  /** The same for a statement that returns what it removed. */
  take<Row>(sql: string): (...values: unknown[]) => Row[];
  read<Row>(sql: string): { one(...values: unknown[]): Row | undefined; all(...values: unknown[]): Row[] };
  /** Runs once everything written so far is on disk; at once when it is. Never runs if it could not be written. */
  afterCommit(run: () => void): void;
  /** For writers that hold changes back in the hope that they become needless. `mark` says that there are some. */
  holdBack(write: () => void): { mark(): void };
  committed(): Promise<void>;
  commit(): void;
  close(): void;
};

type Deps = {
  path: string;
  /** False for data that goes with the process: then nothing waits for the disk. */
  durable?: boolean;
  onLost(error: unknown): void;
};

const PAUSE_MS = 20;

export function createStore({ path, durable = true, onLost }: Deps): Store {
  const db = new Database(path, { timeout: 1_000 });
  // A second gateway on the same data would number its mail like this one: it must not start.
  db.pragma('locking_mode = EXCLUSIVE');
  db.pragma('journal_mode = WAL');
  // A pong tells a sender that the gateway has the mail, which must still hold after a power cut: NORMAL would not
  // wait for the disk. Commits are few, since each carries whatever came in the last milliseconds.
  db.pragma(`synchronous = ${durable ? 'FULL' : 'OFF'}`);
  // Most mail is gone again within seconds: the later the journal is carried over, the less of it there is to carry.
  db.pragma('wal_autocheckpoint = 10000');
  migrate(db);

  const begin = db.prepare('BEGIN IMMEDIATE');
  const end = db.prepare('COMMIT');
  const heldBack: (() => void)[] = [];
  let waiting: { done(): void; lost?(error: unknown): void }[] = [];
  let lastLoss: unknown;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pauseMs = PAUSE_MS;

  const plan = () => {
    timer ??= setTimeout(commit, pauseMs);
  };
  const open = () => {
    if (!db.inTransaction) begin.run();
    plan();
  };

  /** A full or broken disk: nothing since the last commit counts, and whoever waited for it must not hear otherwise. */
  function lose(error: unknown) {
    // A held-back writer that failed has said so already.
    if (error === lastLoss) return;
    lastLoss = error;
    if (db.inTransaction) db.exec('ROLLBACK');
    const unheard = waiting;
    waiting = [];
    for (const { lost } of unheard) lost?.(error);
    onLost(error);
  }

  function commit() {
    clearTimeout(timer);
    const startedAt = performance.now();
    try {
      for (const write of heldBack) write();
      if (db.inTransaction) end.run();
    } catch (error) {
      timer = undefined;
      return lose(error);
    }
    timer = undefined;
    // At most a fifth of the time is spent waiting for a slow disk.
    pauseMs = Math.min(500, Math.max(PAUSE_MS, 4 * (performance.now() - startedAt)));
    const heard = waiting;
    waiting = [];
    for (const { done } of heard) done();
  }

  const whenCommitted = (done: () => void, lost?: (error: unknown) => void) => {
    if (timer) waiting.push({ done, lost });
    else done();
  };

  function change<T>(run: () => T): T {
    open();
    try {
      return run();
    } catch (error) {
      // After a refused value the others still count; after a full or broken disk nothing does.
      if (error instanceof Database.SqliteError && !error.code.startsWith('SQLITE_CONSTRAINT')) lose(error);
      throw error;
    }
  }

  return {
    write(sql) {
      const statement = db.prepare(sql);
      return (...values) => void change(() => statement.run(...values));
    },
    take(sql) {
      const statement = db.prepare(sql);
      return (...values) => change(() => statement.all(...values) as never);
    },
    read(sql) {
      const statement = db.prepare(sql);
      return {
        one: (...values) => statement.get(...values) as never,
        all: (...values) => statement.all(...values) as never,
      };
    },
    afterCommit: (run) => whenCommitted(run),
    holdBack(write) {
      heldBack.push(write);
      return { mark: plan };
    },
    committed: () => new Promise((resolve, reject) => whenCommitted(resolve, reject)),
    commit,
    close() {
      commit();
      db.close();
    },
  };
}

function migrate(db: Database.Database) {
  const version = db.pragma('user_version', { simple: true }) as number;
  if (version > schema.length) throw new Error('The data directory belongs to a newer version of the gateway');
  for (let step = version; step < schema.length; step++)
    db.transaction(() => {
      db.exec(schema[step]!);
      db.pragma(`user_version = ${step + 1}`);
    })();
}
