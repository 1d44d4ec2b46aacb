/**
 * Recognises what is sent again within a day, also after a restart. A delivery id tells who wrote to whom, so only its hash is
 * kept, which the random id of the envelope protects from being guessed.
 */
import type { Chores } from './chores';
import { FINGERPRINT_LENGTH } from './credentials';
import type { Store } from './store';

const DAY_MS = 86_400_000;
const MOST_REMEMBERED = 1_000_000;

type Deps = { store: Store; chores: Chores; now(): number };

export function createRepeats({ store, chores, now }: Deps) {
  const insert = store.write('INSERT INTO accepted VALUES (?, ?)');
  const forget = store.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 1000) AND at <= ?',
  );
  const accepted = new Map<string, number>();
  let unwritten: string[] = [];
  /** Written, but the commit may still fail. */
  let unsafe: string[] = [];

  const rows = store.read<{ at: number; hashes: string }>('SELECT * FROM accepted WHERE at > ? ORDER BY rowid');
  // They were longer once.
  for (const { at, hashes } of rows.all(now() - DAY_MS))
    for (const hash of hashes.split(' ')) accepted.set(hash.slice(0, FINGERPRINT_LENGTH), at);

  const holding = store.holdBack(() => {
    if (!unwritten.length) return;
    insert(now(), unwritten.join(' '));
    unsafe = unwritten;
    unwritten = [];
    store.afterCommit(() => {
      unsafe = [];
    });
  });

  chores.every(10_000, () => {
    let forgotten = now() - DAY_MS;
    for (const [hash, at] of accepted) {
      if (at > forgotten && accepted.size <= MOST_REMEMBERED) break;
      accepted.delete(hash);
      forgotten = Math.max(forgotten, at);
    }
    forget(forgotten);
  });

  return {
    takenAt: (hash: string) => accepted.get(hash),
    add(hash: string) {
      accepted.set(hash, now());
      unwritten.push(hash);
      holding.mark();
    },
    /** Whatever came since the last commit comes again. */
    undo() {
      for (const hash of [...unsafe, ...unwritten]) accepted.delete(hash);
      unsafe = [];
      unwritten = [];
    },
  };
}
export type Repeats = ReturnType<typeof createRepeats>;
