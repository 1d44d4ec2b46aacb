/**
 * The SQLite database of a single gateway. Each change is made immediately, within a transaction that stays open for some milliseconds.
 * Then the whole transaction is written to the disk, so that all clients wait for the disk only once. When the gateway confirms something
 * to a client, it has to do so in `afterCommit`. Then the confirmation is still true after a crash or a power cut.
 */

import { createQueues } from '../../../src/foundation/queues';
import { type Query, type Store, type Value, withoutNul } from '../store';
import { openDatabaseFile, readNumber } from './databaseFile';
import { sqliteProblem } from './sqlite';

export type Sqlite = {
  /** Prepares a statement that changes data and returns nothing. */
  write(sql: string): (...values: unknown[]) => void;
  /** Prepares a statement that changes data and returns rows. */
  take<Row>(sql: string): (...values: unknown[]) => Row[];
  read<Row>(sql: string): { one(...values: unknown[]): Row | undefined; all(...values: unknown[]): Row[] };
  /**
   * Runs `work`. If it fails, all changes that it has made are undone. `work` must only wait for its own statements, because changes of
   * other code during that time would be undone, too.
   */
  undoable<T>(work: () => Promise<T>): Promise<T>;
  /** Calls `run` when everything that was written so far is on the disk. If writing it fails, `run` is never called. */
  afterCommit(run: () => void): void;
  /**
   * Registers a function that writes changes which are only in memory. It is called before each commit of the database. Many changes, such
   * as envelopes that are confirmed within a moment, never have to be written. Call `mark` when there are new changes.
   */
  holdBack(write: () => void): { mark(bytes?: number): void };
  committed(): Promise<void>;
  commit(): void;
  /** How many bytes inside the database file are free. New rows use them before the file grows. */
  spareBytes(): number;
  /** Empties the database's journal, which still contains deleted data. */
  clearJournal(): void;
  close(): void;
};

type Deps = {
  path: string;
  /** False if the data is only needed until the process ends, as in tests. Then the database does not wait for the disk. */
  durable?: boolean;
  onLost(error: unknown): void;
  say?(line: string): void;
};

const MIN_SQLITE_COMMIT_INTERVAL_MS = 20;
/**
 * If more bytes than this wait in memory, they are written immediately. Writing more of them together would take so long that all clients
 * would notice it.
 */
const MAX_UNCOMMITTED_SQLITE_BYTES = 2 * 1024 * 1024;

export function openSqlite({ path, durable = true, onLost, say }: Deps): Sqlite {
  const { db, closeInOrder } = openDatabaseFile(path, say);
  // With `synchronous = FULL`, each commit waits until the data is on the disk. This is necessary, because the gateway confirms messages to
  // their senders, and must not lose them in a power cut.
  db.exec(`PRAGMA synchronous = ${durable ? 'FULL' : 'OFF'}`);
  // The journal is copied into the database file only when it is long. Most envelopes are deleted within seconds, and never have to be
  // copied.
  db.exec('PRAGMA wal_autocheckpoint = 10000');
  const pageBytes = readNumber(db, 'page_size');

  const begin = db.prepare('BEGIN IMMEDIATE');
  const end = db.prepare('COMMIT');
  const heldBack: (() => void)[] = [];
  /** Whether the database has an open transaction, with changes that are not committed yet. */
  let isOpen = false;
  let isClosed = false;
  let waiting: { done(): void; lost?(error: unknown): void }[] = [];
  let lastLoss: unknown;
  /** False after an error that may mean that the file is damaged. Then the gateway checks the whole file at its next start. */
  let isSound = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pauseMs = MIN_SQLITE_COMMIT_INTERVAL_MS;
  let heldBytes = 0;
  /** True while `undoable` is running. Its changes may still be undone, so nothing must be committed. */
  let isUndoable = false;

  const plan = () => {
    timer ??= setTimeout(commit, pauseMs);
  };
  const mark = (bytes = 0) => {
    plan();
    const wasFull = heldBytes > MAX_UNCOMMITTED_SQLITE_BYTES;
    heldBytes += bytes;
    if (wasFull || heldBytes <= MAX_UNCOMMITTED_SQLITE_BYTES) return;
    clearTimeout(timer);
    timer = setTimeout(commit);
    // If too many bytes wait in memory, writes them to the database before this round of the event loop ends, because many more could
    // arrive before a timer runs. Promise callbacks that are already waiting run first.
    queueMicrotask(() => process.nextTick(() => heldBytes > MAX_UNCOMMITTED_SQLITE_BYTES && !isUndoable && commit()));
  };
  const open = () => {
    if (!isOpen) {
      try {
        begin.run();
      } catch (error) {
        fail(error);
      }
    }
    isOpen = true;
    plan();
  };

  function rollBack() {
    isOpen = false;
    try {
      db.exec('ROLLBACK');
    } catch {
      // SQLite has already undone the transaction itself, as it does after some errors.
    }
  }

  /**
   * Called when the disk is full or broken. All changes since the last commit are lost, so nothing that waits for them may be confirmed.
   */
  function lose(error: unknown) {
    // If a statement fails during a commit, the same error arrives here twice. The second time, it is ignored.
    if (error === lastLoss) return;
    lastLoss = error;
    isSound = false;
    if (isOpen) rollBack();
    const unheard = waiting;
    waiting = [];
    for (const { lost } of unheard) lost?.(error);
    onLost(error);
  }

  function commit() {
    clearTimeout(timer);
    const startedAt = performance.now();
    heldBytes = 0;
    try {
      for (const write of heldBack) write();
      if (isOpen) end.run();
      isOpen = false;
    } catch (error) {
      timer = undefined;
      return lose(error);
    }
    timer = undefined;
    // Wait four times as long as this commit took before the next one, but at most half a second. So the gateway usually spends at most a
    // fifth of the time waiting for the disk.
    pauseMs = Math.min(500, Math.max(MIN_SQLITE_COMMIT_INTERVAL_MS, 4 * (performance.now() - startedAt)));
    const heard = waiting;
    waiting = [];
    for (const { done } of heard) done();
  }

  const whenCommitted = (done: () => void, lost?: (error: unknown) => void) => {
    if (timer) waiting.push({ done, lost });
    else done();
  };

  /**
   * Handles the error of an SQL statement. If the database only refuses a value, nothing else is lost. If the disk is full or broken,
   * everything since the last commit is lost.
   */
  function fail(error: unknown): never {
    if ((sqliteProblem(error) ?? 'CONSTRAINT') !== 'CONSTRAINT') lose(error);
    throw error;
  }

  function look<T>(ask: () => unknown): T {
    try {
      return ask() as T;
    } catch (error) {
      isSound &&= sqliteProblem(error) !== 'CORRUPT';
      throw error;
    }
  }

  return {
    write(sql) {
      const statement = db.prepare(sql);
      return (...values) => {
        open();
        try {
          statement.run(...values);
        } catch (error) {
          fail(error);
        }
      };
    },
    take(sql) {
      const statement = db.prepare(sql);
      return (...values) => {
        open();
        try {
          return statement.all(...values) as never;
        } catch (error) {
          return fail(error);
        }
      };
    },
    read(sql) {
      const statement = db.prepare(sql);
      return {
        one: (...values) => look(() => statement.get(...values)),
        all: (...values) => look(() => statement.all(...values)),
      };
    },
    async undoable(work) {
      open();
      db.exec('SAVEPOINT undoable');
      isUndoable = true;
      try {
        const result = await work();
        db.exec('RELEASE undoable');
        return result;
      } catch (error) {
        // If the disk is full or broken, the whole transaction was already undone.
        if (isOpen) db.exec('ROLLBACK TO undoable; RELEASE undoable');
        throw error;
      } finally {
        isUndoable = false;
      }
    },
    afterCommit: (run) => whenCommitted(run),
    holdBack(write) {
      heldBack.push(write);
      return { mark };
    },
    committed: () => new Promise((resolve, reject) => whenCommitted(resolve, reject)),
    commit,
    spareBytes: () => readNumber(db, 'freelist_count') * pageBytes,
    clearJournal() {
      commit();
      db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    },
    close() {
      if (isClosed) return;
      commit();
      if (isSound) closeInOrder();
      else db.close();
      isClosed = true;
    },
  };
}

/** Makes the SQLite database available through the functions of `Store`, which are asynchronous. */
export function storeIn({ read, write, take, undoable, committed }: Sqlite): Store {
  const statements = new Map<string, (...values: Value[]) => unknown>();
  const inTurnOf = createQueues();
  const prepare = (sql: string) => {
    if (!/^\s*(SELECT|WITH|PRAGMA)/i.test(sql)) return /\bRETURNING\b/i.test(sql) ? take(sql) : write(sql);
    return read(sql).all;
  };
  /**
   * Pending while `alone` runs a transaction. Other queries wait for its end. If the transaction is undone, their changes would otherwise
   * be undone, too.
   */
  let underWay: Promise<unknown> | undefined;
  const queryNow: Query = async (sql, ...values) => {
    let run = statements.get(sql);
    if (!run) {
      run = prepare(sql);
      statements.set(sql, run);
    }
    return (run(...values.map(withoutNul)) ?? []) as never;
  };
  const query: Query = async (...question) => {
    while (underWay) await underWay;
    return queryNow(...question);
  };
  async function alone<T>(work: (query: Query) => Promise<T>): Promise<T> {
    while (underWay) await underWay;
    const run = undoable(() => work(queryNow));
    const end = () => {
      underWay = undefined;
    };
    underWay = run.then(end, end);
    return run;
  }
  return { query, committed, alone: (names, work) => inTurnOf(String(names), () => alone(work)) };
}
