/**
 * The database of a gateway that stands alone. Changes run at once, inside a transaction that stays open for a few milliseconds and is then
 * written for all of them together: one wait for the disk serves every client that wrote meanwhile. Whoever promises
 * something to a client does so in `afterCommit`, so that no promise outlives a kill or a power cut.
 */

import { createQueues } from '../../../src/foundation/queues';
import { plain, type Query, type Store, type Value } from '../store';
import { openDatabaseFile, readNumber } from './databaseFile';
import { sqliteProblem } from './sqlite';

export type Sqlite = {
  /** A statement that changes something. */
  write(sql: string): (...values: unknown[]) => void;
  /** The same for a statement that returns what it removed. */
  take<Row>(sql: string): (...values: unknown[]) => Row[];
  read<Row>(sql: string): { one(...values: unknown[]): Row | undefined; all(...values: unknown[]): Row[] };
  /** All that `work` writes or, when it fails, nothing. It must not wait for anything but its own statements. */
  undoable<T>(work: () => Promise<T>): Promise<T>;
  /** Runs once everything written so far is on disk; at once when it is. Never runs if it could not be written. */
  afterCommit(run: () => void): void;
  /** Writers may hold changes back in the hope that they become needless. `mark` says that there are more. */
  holdBack(write: () => void): { mark(bytes?: number): void };
  committed(): Promise<void>;
  commit(): void;
  /** Room inside the file that new rows take before it grows. */
  spareBytes(): number;
  /** Removes from the journal what was written and deleted since. */
  clearJournal(): void;
  close(): void;
};

type Deps = {
  path: string;
  /** False for data that goes with the process: then nothing waits for the disk. */
  durable?: boolean;
  onLost(error: unknown): void;
  say?(line: string): void;
};

const PAUSE_MS = 20;
/** Everybody waits while it is written. */
const MOST_HELD_BYTES = 2 * 1024 * 1024;

export function openSqlite({ path, durable = true, onLost, say }: Deps): Sqlite {
  const { db, closeInOrder } = openDatabaseFile(path, say);
  // A pong tells a sender that the gateway has the mail, which must still hold after a power cut: NORMAL would not
  // wait for the disk. Commits are few, since each carries whatever came in the last milliseconds.
  db.exec(`PRAGMA synchronous = ${durable ? 'FULL' : 'OFF'}`);
  // Most mail is gone again within seconds: the later the journal is carried over, the less of it there is to carry.
  db.exec('PRAGMA wal_autocheckpoint = 10000');
  const pageBytes = readNumber(db, 'page_size');

  const begin = db.prepare('BEGIN IMMEDIATE');
  const end = db.prepare('COMMIT');
  const heldBack: (() => void)[] = [];
  /** A transaction. */
  let isOpen = false;
  let isClosed = false;
  let waiting: { done(): void; lost?(error: unknown): void }[] = [];
  let lastLoss: unknown;
  /** Nothing says that the file is damaged. */
  let isSound = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pauseMs = PAUSE_MS;
  let heldBytes = 0;
  /** Somebody writes what may have to be undone. */
  let isUndoable = false;

  const plan = () => {
    timer ??= setTimeout(commit, pauseMs);
  };
  const mark = (bytes = 0) => {
    plan();
    const wasFull = heldBytes > MOST_HELD_BYTES;
    heldBytes += bytes;
    if (wasFull || heldBytes <= MOST_HELD_BYTES) return;
    clearTimeout(timer);
    timer = setTimeout(commit);
    // One round of input may bring ten times as much. What is under way in microtasks comes first.
    queueMicrotask(() => process.nextTick(() => heldBytes > MOST_HELD_BYTES && !isUndoable && commit()));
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
      // After some errors SQLite has done so already.
    }
  }

  /** A full or broken disk: nothing since the last commit counts, and whoever waited for it must not hear otherwise. */
  function lose(error: unknown) {
    // A held-back writer that failed has said so already.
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

  /** After a refused value the others still count; after a full or broken disk nothing does. */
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
        // After a full disk all of it is undone already.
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

/** The same database for those who can wait for an answer. */
export function storeIn({ read, write, take, undoable, committed }: Sqlite): Store {
  const statements = new Map<string, (...values: Value[]) => unknown>();
  const inTurnOf = createQueues();
  const prepare = (sql: string) => {
    if (!/^\s*(SELECT|WITH|PRAGMA)/i.test(sql)) return /\bRETURNING\b/i.test(sql) ? take(sql) : write(sql);
    return read(sql).all;
  };
  /** What somebody does alone. The others wait for it, or what they wrote could be undone with it. */
  let underWay: Promise<unknown> | undefined;
  const queryNow: Query = async (sql, ...values) => {
    let run = statements.get(sql);
    if (!run) {
      run = prepare(sql);
      statements.set(sql, run);
    }
    return (run(...values.map(plain)) ?? []) as never;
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
