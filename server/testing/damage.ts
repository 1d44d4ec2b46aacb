import { readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { openDatabase } from '../store/sqlite/sqlite';

/** Damages a table of a database as a failing disk does: the file keeps its size and date. */
export function damage(path: string, table: string) {
  const { atimeMs, mtimeMs } = statSync(path);
  const db = openDatabase(path);
  const { page } = db.prepare('SELECT rootpage AS page FROM sqlite_schema WHERE name = ?').get(table) as {
    page: number;
  };
  db.close();
  writeFileSync(path, readFileSync(path).fill(0xff, (page - 1) * 4_096, page * 4_096));
  utimesSync(path, atimeMs / 1_000, Math.round(mtimeMs) / 1_000);
}
