/**
 * Recognises what is sent again within a day, also after a restart. A delivery id tells who wrote to whom, so only its hash is
 * kept on the disk, which the random id of the envelope protects from being guessed.
 */
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import { FINGERPRINT_LENGTH, fingerprint } from '../credentials';
import type { Sqlite } from '../store/sqlite/sqliteStore';

const DAY_MS = 86_400_000;
const MOST_REMEMBERED = 1_000_000;

type Deps = { sqlite: Sqlite; chores: Chores; clock: Pick<Clock, 'now' | 'earliest'> };

export function createRepeats({ sqlite, chores, clock }: Deps) {
  const insert = sqlite.write('INSERT INTO accepted VALUES (?, ?)');
  const forget = sqlite.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 1000) AND at <= ?',
  );
  /** Times are counted from here: as small numbers they take no memory of their own, and there are a million. */
  const startedAt = clock.now();
  /** By delivery id: to hash each one would be a tenth of the work of relaying it. */
  const accepted = new Map<string, number>();
  /** Of those from before the start only the hashes are known. */
  const earlier = new Map<string, number>();
  /** Since the last commit, which may still fail. */
  let recent: string[] = [];
  let unwritten: string[] = [];

  const rows = sqlite.read<{ at: number; hashes: string }>('SELECT * FROM accepted WHERE at > ? ORDER BY rowid');
  // They were longer once.
  for (const { at, hashes } of rows.all(clock.earliest() - DAY_MS))
    for (const hash of hashes.split(' ')) earlier.set(hash.slice(0, FINGERPRINT_LENGTH), at - startedAt);

  /** Answers when the last of them came. */
  function forgetOld(ids: Map<string, number>, most: number): number {
    let forgotten = clock.earliest() - DAY_MS - startedAt;
    for (const [id, at] of ids) {
      if (at > forgotten && ids.size <= most) break;
      ids.delete(id);
      forgotten = Math.max(forgotten, at);
    }
    return forgotten + startedAt;
  }
  chores.every(10_000, () => {
    const forgotten = forgetOld(earlier, MOST_REMEMBERED - accepted.size);
    forget(Math.max(forgotten, forgetOld(accepted, MOST_REMEMBERED)));
  });

  return {
    /** `formerId` tells by which id an older version of the gateway would have kept it. */
    takenAt(id: string, formerId: () => string): number | undefined {
      const at =
        accepted.get(id) ??
        (earlier.size ? (earlier.get(fingerprint(id)) ?? earlier.get(fingerprint(formerId()))) : undefined);
      return at === undefined ? undefined : at + startedAt;
    },
    add(id: string, takenAt: number) {
      accepted.set(id, takenAt - startedAt);
      recent.push(id);
    },
    /** From now on also after a restart. Without that its recipient recognises it. */
    keep: (id: string) => void unwritten.push(id),
    /** With the letters themselves. */
    write() {
      if (unwritten.length) insert(clock.now(), unwritten.map(fingerprint).join(' '));
      unwritten = [];
      sqlite.afterCommit(() => {
        recent = [];
      });
    },
    /** Whatever came since the last commit comes again. */
    undo() {
      for (const id of recent) accepted.delete(id);
      recent = [];
      unwritten = [];
    },
  };
}
