/**
 * Opens SQLite databases. Node has a module for this since version 22.13, which needs no compiler. With an older Node, the package
 * "better-sqlite3" is used.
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
  /** Makes a JavaScript function available to SQL statements under this name. */
  function(name: string, run: (value: never) => unknown): unknown;
  close(): unknown;
};
type Sqlite = new (path: string) => Database;

function sqliteOfNode(): Sqlite | undefined {
  // Hides the warning of Node 22 that its SQLite module may still change. It would only worry the people who host a gateway.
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

/** The SQLite errors that the gateway handles, by their number. */
const SQLITE_ERROR_NAMES = { 5: 'BUSY', 11: 'CORRUPT', 13: 'FULL', 19: 'CONSTRAINT', 26: 'NOTADB' } as Record<
  number,
  string
>;

/** Returns the name of an SQLite error, such as "FULL", or undefined if the error does not come from SQLite. */
export function sqliteProblem(error: unknown): string | undefined {
  // Errors of Node's SQLite module have a number (`errcode`), and those of the package "better-sqlite3" have a name (`code`).
  const { code, errcode } = error as { code?: unknown; errcode?: number };
  if (errcode !== undefined) return SQLITE_ERROR_NAMES[errcode & 0xff] ?? 'OTHER';
  return /^SQLITE_([A-Z]+)/.exec(String(code))?.[1];
}
