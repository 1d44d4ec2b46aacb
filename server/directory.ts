/** The directory in which people find each other. It says which handle belongs to which person. */
import { readHandle } from '../src/foundation/handle';
import { MAX_NICKNAME_LENGTH } from '../src/foundation/nickname';
import type { Did } from '../src/foundation/records';
import type { Clock } from './clock';
import { personDid } from './credentials';
import type { Disk } from './disk';
import type { Sources } from './sources';
import { one, type Query, type Store } from './store/store';
import { storedLimits } from './storedLimits';

export type Entry = { quor_id: string; did: Did; nickname: string; avatar: string };

const { bytes: HANDLE_BYTES, most: MAX_HANDLES_PER_PERSON } = storedLimits.handles;

/**
 * Cleans a name that others will see: removes control characters and marks that change the reading direction, and cuts it to its maximum
 * length.
 */
export const plainText = (value: unknown, length: number): string =>
  typeof value === 'string'
    ? value
        .replace(/[\p{Cc}\u2028-\u202e\u2066-\u2069]/gu, '')
        .trim()
        .slice(0, length)
        .replace(/[\ud800-\udbff]$/, '')
        .trimEnd()
    : '';

export const findHandle = (query: Query, handle: unknown): Promise<Entry | undefined> =>
  one(query('SELECT * FROM handles WHERE quor_id = ?', readHandle(handle) ?? ''));

type Deps = {
  store: Store;
  disk: Disk;
  sources: Pick<Sources, 'hasRoom' | 'add'>;
  clock: Pick<Clock, 'now' | 'laterThan'>;
};

export function createDirectory({ store: { query }, disk, sources, clock }: Deps) {
  const find = (handle: unknown) => findHandle(query, handle);
  const ofDid = (did: unknown): Promise<Entry | undefined> =>
    one(query('SELECT * FROM handles WHERE did = ? ORDER BY registered_at DESC LIMIT 1', personDid(did) ?? ''));

  return {
    find,
    ofDid,
    /**
     * Finds a person by their exact handle or DID. The beginning of a DID is enough if it fits only one person. There are no similar
     * results, because users might befriend the wrong person.
     */
    async search(term: string): Promise<Entry | undefined> {
      const exact = (await find(term)) ?? (await ofDid(term));
      const digits = /^@*(?:did:quor:)?([0-9a-f]{8,32})$/i.exec(term.trim())?.[1]?.toLowerCase();
      if (exact || !digits) return exact;
      const fitting = await query<{ did: Did }>(
        'SELECT DISTINCT did FROM handles WHERE did >= ? AND did < ? LIMIT 2',
        `did:quor:${digits}`,
        `did:quor:${digits}~`,
      );
      return fitting.length === 1 ? ofDid(fitting[0]!.did) : undefined;
    },
    async register(
      did: Did,
      handle: string,
      nickname: unknown,
      avatar: unknown,
    ): Promise<'registered' | 'taken' | 'no room left'> {
      const isNew = !(await find(handle));
      if (isNew && !(disk.hasRoomFor('mail') && sources.hasRoom(did, HANDLE_BYTES))) return 'no room left';
      const newest = await one(
        query<{ at: number }>(`SELECT max(registered_at) AS at FROM handles WHERE did = ?`, did),
      );
      const registered = await query(
        `INSERT INTO handles (quor_id, did, nickname, avatar, registered_at) VALUES (?, ?, ?, ?, ?)
        ON CONFLICT (quor_id) DO UPDATE
        SET nickname = excluded.nickname, avatar = excluded.avatar, registered_at = excluded.registered_at
        WHERE handles.did = excluded.did RETURNING quor_id`,
        handle,
        did,
        plainText(nickname, MAX_NICKNAME_LENGTH) || handle,
        plainText(avatar, 8),
        clock.laterThan(newest?.at),
      );
      if (!registered.length) return 'taken';
      if (isNew) sources.add(did, HANDLE_BYTES);
      // A person who registers more handles than allowed loses the oldest one. The account copy under that handle still opens for a while.
      const gone = await query<{ quor_id: string }>(
        `DELETE FROM handles WHERE did = ? AND quor_id NOT IN (
          SELECT quor_id FROM handles WHERE did = ? ORDER BY registered_at DESC LIMIT ${MAX_HANDLES_PER_PERSON}
        ) RETURNING quor_id`,
        did,
        did,
      );
      for (const { quor_id } of gone)
        await query(
          'UPDATE vault_copies SET replaced_at = ? WHERE quor_id = ? AND did = ? AND replaced_at IS NULL',
          clock.now(),
          quor_id,
          did,
        );
      return 'registered';
    },
  };
}
export type Directory = ReturnType<typeof createDirectory>;
