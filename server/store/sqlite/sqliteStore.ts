/**
 * The database of a single gateway. Changes run at once, within a transaction that stays open for some milliseconds. Then it is written to
 * disk for all clients together, so that they wait only once. Code that confirms something to a client has to do so in `afterCommit`, so
 * that it is still true after a crash or a power cut.
 */

import { createQueues } from '../../../src/foundation/queues';
import { type Query, type Store, type Value, withoutNul } from '../store';
import { openDatabaseFile, readNumber } from './databaseFile';
import { sqliteProblem } from './sqlite';

export type Sqlite = {
  /** Prepares a statement that changes something. */
  write(sql: string): (...values: unknown[]) => void;
  /** Prepares a statement that changes something and returns rows. */
  take<Row>(sql: string): (...values: unknown[]) => Row[];
  read<Row>(sql: string): { one(...values: unknown[]): Row | undefined; all(...values: unknown[]): Row[] };
  /** Writes everything that `work` does or, if it fails, nothing. `work` must wait for nothing but its own statements. */
  undoable<T>(work: () => Promise<T>): Promise<T>;
  /** Runs the callback when everything written so far is on disk. If writing fails, the callback never runs. */
  afterCommit(run: () => void): void;
  /**
   * Registers a function that writes changes to the database before each commit. Until then, the changes stay in memory, in case they
   * become needless. `mark` says that there are new changes.
   */
  holdBack(write: () => void): { mark(bytes?: number): void };
  committed(): Promise<void>;
  commit(): void;
  /** Free bytes inside the database file, which new rows use before it grows. */
  spareBytes(): number;
  /** Removes deleted data from the journal. */
  clearJournal(): void;
  close(): void;
};

type Deps = {
  path: string;
  /** False for data that need not survive the process: then nothing waits for the disk. */
  durable?: boolean;
  onLost(error: unknown): void;
  say?(line: string): void;
};

const MIN_DATABASE_COMMIT_INTERVAL_MS = 20;
/** When more bytes than this wait in memory, they are written at once, because everybody waits while the database writes. */
const MAX_UNWRITTEN_BYTES = 2 * 1024 * 1024;

export function openSqlite({ path, durable = true, onLost, say }: Deps): Sqlite {
  const { db, closeInOrder } = openDatabaseFile(path, say);
  // `FULL` waits for the disk. The gateway confirms to senders that it has their messages, and this must be true after a power cut, too.
  // There are few commits, because each contains everything of the last milliseconds.
  db.exec(`PRAGMA synchronous = ${durable ? 'FULL' : 'OFF'}`);
  // The journal is copied into the file rarely, because most envelopes are deleted within seconds and need not be copied then.
  db.exec('PRAGMA wal_autocheckpoint = 10000');
  const pageBytes = readNumber(db, 'page_size');

  const begin = db.prepare('BEGIN IMMEDIATE');
  const end = db.prepare('COMMIT');
  const heldBack: (() => void)[] = [];
  /** Whether a transaction is open. */
  let isOpen = false;
  let isClosed = false;
  let waiting: { done(): void; lost?(error: unknown): void }[] = [];
  let lastLoss: unknown;
  /** False after an error that may mean a damaged file. */
  let isSound = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pauseMs = MIN_DATABASE_COMMIT_INTERVAL_MS;
  let heldBytes = 0;
  /** True while changes are being written that may have to be undone. */
  let isUndoable = false;

  const plan = () => {
    timer ??= setTimeout(commit, pauseMs);
  };
  const mark = (bytes = 0) => {
    plan();
    const wasFull = heldBytes > MAX_UNWRITTEN_BYTES;
    heldBytes += bytes;
    if (wasFull || heldBytes <= MAX_UNWRITTEN_BYTES) return;
    clearTimeout(timer);
    timer = setTimeout(commit);
    // One round of the event loop may receive ten times as many bytes as this limit, so the changes are written before the round ends.
    // Running microtasks finish first.
    queueMicrotask(() => process.nextTick(() => heldBytes > MAX_UNWRITTEN_BYTES && !isUndoable && commit()));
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
      // After some errors, SQLite has already undone the transaction.
    }
  }

  /** Handles a full or broken disk. Everything since the last commit is lost, so nobody may be told that it was written. */
  function lose(error: unknown) {
    // A callback of `holdBack` has failed with this error, which was handled there.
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
    // With a slow disk, commits are so rare that at most a fifth of the time is spent waiting for them.
    pauseMs = Math.min(500, Math.max(MIN_DATABASE_COMMIT_INTERVAL_MS, 4 * (performance.now() - startedAt)));
    const heard = waiting;
    waiting = [];
    for (const { done } of heard) done();
  }

  const whenCommitted = (done: () => void, lost?: (error: unknown) => void) => {
    if (timer) waiting.push({ done, lost });
    else done();
  };

  /** If the database refuses a value, only this change is lost. After an error of the disk, everything since the last commit is. */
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
        // After an error of the disk, everything has already been undone.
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

/** The SQLite database with the asynchronous functions of `Store`. */
export function storeIn({ read, write, take, undoable, committed }: Sqlite): Store {
  const statements = new Map<string, (...values: Value[]) => unknown>();
  const inTurnOf = createQueues();
  const prepare = (sql: string) => {
    if (!/^\s*(SELECT|WITH|PRAGMA)/i.test(sql)) return /\bRETURNING\b/i.test(sql) ? take(sql) : write(sql);
    return read(sql).all;
  };
  /** The transaction that `alone` is running. Other queries wait for it, because their changes could be undone together with it. */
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
