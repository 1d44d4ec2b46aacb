/**
 * Opens SQLite databases by the module that is a part of Node, and needs neither a package nor a compiler. Node before 22.13 does not have
 * it, so there a package is used.
 */
import { createRequire } from 'node:module';

type Statement = {
  run(...values: unknown[]): unknown;
  get(...values: unknown[]): unknown;
  all(...values: unknown[]): unknown[];
  iterate(...values: unknown[]): Iterable<unknown>;
};
export type Database = {
  exec(sql: string): unknown;
  prepare(sql: string): Statement;
  /** Lets SQL statements call this function. */
  function(name: string, run: (value: never) => unknown): unknown;
  close(): unknown;
};
type Sqlite = new (path: string) => Database;

function sqliteOfNode(): Sqlite | undefined {
  // Node 22 warns that this module may still change, which is of no use to people who host a gateway.
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    return (process.getBuiltinModule('node:sqlite') as { DatabaseSync: Sqlite } | undefined)?.DatabaseSync;
  } finally {
    process.emitWarning = emitWarning;
  }
}

export function openDatabase(path: string): Database {
  const Sqlite: Sqlite = sqliteOfNode() ?? createRequire(import.meta.url)('better-sqlite3');
  return new Sqlite(path);
}

/** The names of the SQLite errors that the gateway handles. */
const SQLITE_ERROR_NAMES = { 5: 'BUSY', 11: 'CORRUPT', 13: 'FULL', 19: 'CONSTRAINT', 26: 'NOTADB' } as Record<
  number,
  string
>;

/** Returns SQLite's name for an error, or undefined if it is not from SQLite. */
export function sqliteProblem(error: unknown): string | undefined {
  // Node gives errors a number, the package gives them a name.
  const { code, errcode } = error as { code?: unknown; errcode?: number };
  if (errcode !== undefined) return SQLITE_ERROR_NAMES[errcode & 0xff] ?? 'OTHER';
  return /^SQLITE_([A-Z]+)/.exec(String(code))?.[1];
}
