/** SQLite: the one inside Node, which needs neither a package nor a compiler. Node before 22.13 has none and takes a package. */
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
  /** Lets SQL call it. */
  function(name: string, run: (value: never) => unknown): unknown;
  close(): unknown;
};
type Sqlite = new (path: string) => Database;

function sqliteOfNode(): Sqlite | undefined {
  // Node 22 warns that this may still change, which a host can do nothing about.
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

/** Those that somebody here asks for. */
const PROBLEMS = { 5: 'BUSY', 11: 'CORRUPT', 13: 'FULL', 19: 'CONSTRAINT', 26: 'NOTADB' } as Record<number, string>;

/** SQLite's own name for what went wrong, without the details; undefined when the error is not from SQLite. */
export function sqliteProblem(error: unknown): string | undefined {
  // Node gives the number, the package the name.
  const { code, errcode } = error as { code?: unknown; errcode?: number };
  if (errcode !== undefined) return PROBLEMS[errcode & 0xff] ?? 'OTHER';
  return /^SQLITE_([A-Z]+)/.exec(String(code))?.[1];
}
