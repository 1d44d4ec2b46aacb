/**
 * What each person may leave here besides files: letters that wait for others, commits of groups, copies of their account.
 * No honest use comes near the limit, since a refused commit has no answer.
 */
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import { createQuota } from './limits';
import type { Settings } from './settings';
import type { Sources } from './sources';
import type { Sqlite } from './store/sqlite/sqliteStore';

const MOST_KNOWN = 50_000;
const SAVE_MS = 10_000;

type Deps = {
  sqlite: Sqlite;
  sources: Sources;
  chores: Chores;
  settings: Settings;
  now(): number;
  say(line: string): void;
};

export function createAllowances({ sqlite, sources, chores, settings, now, say }: Deps) {
  const find = sqlite.read<{ bytes: number }>('SELECT bytes FROM text_usage WHERE did = ?');
  const put = sqlite.write('INSERT OR REPLACE INTO text_usage VALUES (?, ?)');
  const findHeaviest = sqlite.read<{ did: Did; bytes: number }>(`
    SELECT did, sum(bytes) AS bytes FROM (SELECT * FROM text_usage UNION ALL SELECT did, bytes FROM files)
    GROUP BY did ORDER BY bytes DESC LIMIT 1`);
  const notices = createQuota(1, 86_400_000, now);
  const known = new Map<Did, number>();
  const changed = new Set<Did>();
  // Most mail is gone again within seconds: to note each letter at once would cost as much as to file it.
  function save() {
    for (const did of changed) put(did, known.get(did));
    changed.clear();
    if (known.size > MOST_KNOWN) known.clear();
  }
  chores.every(SAVE_MS, save);

  function usedBy(did: Did): number {
    let bytes = known.get(did);
    if (bytes === undefined) {
      bytes = find.one(did)?.bytes ?? 0;
      known.set(did, bytes);
    }
    return bytes;
  }

  return {
    /** `isTaken`: by people who are there. */
    hasRoom(did: Did, bytes: number, isTaken = false): boolean {
      if (usedBy(did) + bytes <= settings.textQuotaBytes) return sources.hasRoom(did, bytes, isTaken);
      if (notices.take(did)) say(`${did} has filled the room that one person has for texts`);
      return false;
    },
    /** Fewer than none when something of theirs is gone. */
    use(did: Did, bytes: number) {
      known.set(did, Math.max(0, usedBy(did) + bytes));
      changed.add(did);
      sources.add(did, bytes);
    },
    /** Whoever has left the most here, files included. */
    heaviest: () => findHeaviest.one(),
    save,
    /** After a lost commit the disk holds the truth. */
    reload() {
      known.clear();
      changed.clear();
    },
  };
}
export type Allowances = ReturnType<typeof createAllowances>;
