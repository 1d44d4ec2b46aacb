/**
 * Stores the contact list of each account as one text that only its owner can decrypt. Each of the owner's devices reads the list before it
 * changes it, and sends the version that it has read together with the change. If another device has stored a newer version meanwhile, the
 * gateway refuses the change, because storing it would undo the change of the other device.
 */
import type { Did } from '../src/foundation/records';
import { MAX_GROWTH_OF_REPLACED_DATA_ON_FULL_DISK_BYTES, type Sources } from './sources';
import { one, type Store } from './store/store';
import { storedLimits } from './storedLimits';

type Deps = { store: Store; sources: Sources };

export function createAccountPeople({ store: { query }, sources }: Deps) {
  const current = (did: Did) =>
    one(
      query<{ rev: number; bytes: number }>(
        'SELECT rev, octet_length(sealed) AS bytes FROM account_people WHERE did = ?',
        did,
      ),
    );
  return {
    /** Returns the contact list to its owner. If the client already has the newest version, returns only the version and not the list. */
    async find(did: Did, knownRev: number): Promise<{ rev: number; sealed?: string } | undefined> {
      if ((await current(did))?.rev === knownRev) return { rev: knownRev };
      return one(query<{ rev: number; sealed: string }>('SELECT rev, sealed FROM account_people WHERE did = ?', did));
    },

    async put(did: Did, base: number, sealed: string): Promise<{ rev: number } | 'older' | 'no room left'> {
      const { rev, bytes } = (await current(did)) ?? { rev: 0, bytes: 0 };
      if (rev !== base) return 'older';
      const added = Buffer.byteLength(sealed) - bytes + (rev ? 0 : storedLimits.account_people.bytes);
      if (
        added > Math.min(bytes, MAX_GROWTH_OF_REPLACED_DATA_ON_FULL_DISK_BYTES) &&
        !sources.hasRoom(did, added, added <= bytes)
      )
        return 'no room left';
      const filed = await query(
        `INSERT INTO account_people (did, rev, sealed) VALUES (?, ?, ?)
        ON CONFLICT (did) DO UPDATE SET rev = excluded.rev, sealed = excluded.sealed
        WHERE account_people.rev = excluded.rev - 1
          -- Or it was written, and the answer got lost.
          OR (account_people.rev = excluded.rev AND account_people.sealed = excluded.sealed)
        RETURNING rev`,
        did,
        base + 1,
        sealed,
      );
      if (!filed.length) return 'older';
      sources.add(did, added);
      return { rev: base + 1 };
    },
  };
}
export type AccountPeople = ReturnType<typeof createAccountPeople>;
