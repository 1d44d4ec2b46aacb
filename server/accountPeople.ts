/**
 * Whom the owner of an account knows, as one text under the account's own key. Each of the owner's devices reads it before it
 * writes, and names the version that its text was made from: an older one would take back what another device wrote since.
 */
import type { Did } from '../src/foundation/records';
import type { Store } from './store';

type Text = { rev: number; sealed: string };

export function createAccountPeople({ store, now }: { store: Store; now(): number }) {
  const revOf = store.read<{ rev: number }>('SELECT rev FROM account_people WHERE did = ?');
  const textOf = store.read<Text>('SELECT rev, sealed FROM account_people WHERE did = ?');
  const file = store.write('INSERT OR REPLACE INTO account_people (did, rev, sealed, filed_at) VALUES (?, ?, ?, ?)');
  return {
    /** Without the text for who has this version already. */
    find(did: Did, knownRev: number): { rev: number; sealed?: string } | undefined {
      const found = revOf.one(did);
      return found?.rev === knownRev ? found : textOf.one(did);
    },

    put(did: Did, base: number, sealed: string): { rev: number } | 'older' {
      const rev = revOf.one(did)?.rev ?? 0;
      if (rev !== base) return 'older';
      file(did, rev + 1, sealed, now());
      return { rev: rev + 1 };
    },
  };
}
export type AccountPeople = ReturnType<typeof createAccountPeople>;
