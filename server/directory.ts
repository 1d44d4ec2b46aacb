/** Short handles and the people they stand for. */
import type { Did } from '../src/foundation/records';
import { personDid } from './credentials';
import type { Sqlite } from './store/sqlite/sqliteStore';

export type Entry = { quor_id: string; did: Did; nickname: string; avatar: string };

const MOST_PER_PERSON = 5;

export function handleOf(value: unknown): string | undefined {
  const handle = typeof value === 'string' ? value.trim().replace(/^@+/, '').toLowerCase() : '';
  return /^[a-z0-9_]{3,20}$/.test(handle) ? handle : undefined;
}

/** A name as people may see it: no control characters, nothing that turns the reading direction, cut to its length. */
export const plainText = (value: unknown, length: number): string =>
  typeof value === 'string'
    ? value
        .replace(/[\p{Cc}\u2028-\u202e\u2066-\u2069]/gu, '')
        .trim()
        .slice(0, length)
        .replace(/[\ud800-\udbff]$/, '')
        .trimEnd()
    : '';

type Deps = { sqlite: Sqlite; now(): number };

export function createDirectory({ sqlite, now }: Deps) {
  const byHandle = sqlite.read<Entry>('SELECT * FROM handles WHERE quor_id = ?');
  const byDid = sqlite.read<Entry>('SELECT * FROM handles WHERE did = ? ORDER BY registered_at DESC LIMIT 1');
  const byBeginning = sqlite.read<{ did: Did }>('SELECT DISTINCT did FROM handles WHERE did >= ? AND did < ? LIMIT 2');
  const put = sqlite.write('INSERT OR REPLACE INTO handles VALUES (?, ?, ?, ?, ?)');
  // The handle of a vault copy is kept: with it and the password its owner comes back.
  const releaseOldest = sqlite.write(`
    DELETE FROM handles WHERE did = ? AND quor_id IN (
      SELECT quor_id FROM handles WHERE did = ? ORDER BY registered_at DESC LIMIT -1 OFFSET ${MOST_PER_PERSON}
    ) AND quor_id NOT IN (SELECT quor_id FROM vault_copies WHERE replaced_at IS NULL)`);

  const find = (handle: unknown): Entry | undefined => byHandle.one(handleOf(handle) ?? '');
  const ofDid = (did: unknown): Entry | undefined => byDid.one(personDid(did) ?? '');

  return {
    find,
    ofDid,
    /** Exact, or a beginning of a DID that fits one person only: a near match would befriend the wrong one. */
    search(term: string): Entry | undefined {
      const exact = find(term) ?? ofDid(term);
      const digits = /^@*(?:did:quor:)?([0-9a-f]{8,32})$/i.exec(term.trim())?.[1]?.toLowerCase();
      if (exact || !digits) return exact;
      const fitting = byBeginning.all(`did:quor:${digits}`, `did:quor:${digits}~`);
      return fitting.length === 1 ? ofDid(fitting[0]!.did) : undefined;
    },
    register(did: Did, handle: string, nickname: unknown, avatar: unknown): 'registered' | 'taken' {
      const owner = byHandle.one(handle)?.did;
      if (owner && owner !== did) return 'taken';
      put(handle, did, plainText(nickname, 24) || handle, plainText(avatar, 8), now());
      releaseOldest(did, did);
      return 'registered';
    },
  };
}
export type Directory = ReturnType<typeof createDirectory>;
