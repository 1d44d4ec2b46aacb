/**
 * Whom the owner of an account knows, as one text under the account's own key. Each of the owner's devices reads it before it
 * writes, and names the version that its text was made from: an older one would take back what another device wrote since.
 */
import type { Did } from '../src/foundation/records';
import type { Sources } from './sources';
import type { Sqlite } from './store/sqlite/sqliteStore';

type Text = { rev: number; sealed: string };

export function createAccountPeople({ sqlite, sources, now }: { sqlite: Sqlite; sources: Sources; now(): number }) {
  const current = sqlite.read<{ rev: number; bytes: number }>(
    'SELECT rev, octet_length(sealed) AS bytes FROM account_people WHERE did = ?',
  );
  const textOf = sqlite.read<Text>('SELECT rev, sealed FROM account_people WHERE did = ?');
  const file = sqlite.write('INSERT OR REPLACE INTO account_people (did, rev, sealed, filed_at) VALUES (?, ?, ?, ?)');
  return {
    /** Without the text for who has this version already. */
    find(did: Did, knownRev: number): { rev: number; sealed?: string } | undefined {
      const rev = current.one(did)?.rev;
      return rev !== undefined && rev === knownRev ? { rev } : textOf.one(did);
    },

    put(did: Did, base: number, sealed: string): { rev: number } | 'older' | 'no room left' {
      const { rev, bytes } = current.one(did) ?? { rev: 0, bytes: 0 };
      if (rev !== base) return 'older';
      const added = sealed.length - bytes;
      if (added > bytes && !sources.hasRoom(did, added)) return 'no room left';
      sources.add(did, added);
      file(did, rev + 1, sealed, now());
      return { rev: rev + 1 };
    },
  };
}
export type AccountPeople = ReturnType<typeof createAccountPeople>;
