/**
 * Key bundles: the public keys that others need to begin an encrypted conversation with a person. They are returned exactly as published.
 */
import { createQueues } from '../src/foundation/queues';
import { readAsText, readFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import type { Connection, FrameHandlers } from './connection';
import { personDid } from './credentials';
import type { Disk } from './disk';
import { MAX_GROWTH_OF_REPLACED_DATA_ON_FULL_DISK_BYTES, type Sources } from './sources';
import { one, type Store } from './store/store';
import { storedLimits } from './storedLimits';

const MAX_ENCRYPTION_KEY_BUNDLE_BYTES = 512 * 1024;
const MAX_PEOPLE_PER_ENCRYPTION_KEY_REQUEST = 16;

type Deps = { store: Store; disk: Disk; sources: Sources };

export function createBundles({ store: { query, committed }, disk, sources }: Deps) {
  const inTurnOf = createQueues();
  /** Stores the key bundles of one person in the order in which they came, so that the last one is kept. */
  const publish: FrameHandlers['PublishBundle'] = (connection, { bundle }) =>
    inTurnOf(connection.did, () => keep(connection, bundle));

  async function keep(connection: Connection, bundle: unknown): Promise<void> {
    const reject = (reason: string) => connection.send({ event: 'BUNDLE_REJECTED', reason });
    const key = readFields(bundle)?.identity_key;
    if (typeof key !== 'string' || key.toLowerCase() !== connection.identityKey)
      return reject('the bundle belongs to another key');
    const text = JSON.stringify(bundle);
    const bytes = Buffer.byteLength(text);
    if (bytes > MAX_ENCRYPTION_KEY_BUNDLE_BYTES) return reject('the bundle is too large');
    const { did } = connection;
    const known = await one(
      query<{ bytes: number }>('SELECT octet_length(bundle) AS bytes FROM bundles WHERE did = ?', did),
    );
    const old = known?.bytes ?? 0;
    const added = bytes - old + (known ? 0 : storedLimits.bundles.bytes);
    // When the disk is nearly full, people can still replace their key bundle, so that others can write to them. But nobody can publish
    // their first key bundle then.
    const isNew = added > old;
    if (
      added > Math.min(old, MAX_GROWTH_OF_REPLACED_DATA_ON_FULL_DISK_BYTES) &&
      !(disk.hasRoomFor(isNew ? 'mail' : 'live') && sources.hasRoom(did, added, !isNew))
    )
      return reject('the gateway has no room left');
    await query(
      'INSERT INTO bundles VALUES (?, ?) ON CONFLICT (did) DO UPDATE SET bundle = excluded.bundle',
      did,
      text,
    );
    sources.add(did, added);
    await committed();
    connection.send({ event: 'BUNDLE_STORED', did });
  }

  /** Returns the key bundles of these people as JSON texts, by DID. */
  async function bundlesOf(dids: (Did | undefined)[]): Promise<Map<Did | undefined, string>> {
    const rows = await query<{ did: Did; bundle: string }>(
      'SELECT did, bundle FROM bundles WHERE did IN (SELECT value FROM json_each(?))',
      JSON.stringify(dids.filter(Boolean)),
    );
    return new Map(rows.map(({ did, bundle }) => [did, bundle]));
  }

  return {
    publish,
    async of(did: string): Promise<string | undefined> {
      const [bundle] = (await bundlesOf([personDid(did)])).values();
      return bundle;
    },
    /**
     * Looks up the key bundles of several people, and returns a JSON text with one result for each DID. Most of these DIDs are decoys,
     * which hide from the gateway whose keys the app needs. So an invalid DID counts as not found, and causes no error. After an error, the
     * app would have to request the right DID alone, which would reveal it.
     */
    async lookup(dids: unknown): Promise<string> {
      const asked = Array.isArray(dids) ? dids.slice(0, MAX_PEOPLE_PER_ENCRYPTION_KEY_REQUEST) : [];
      const bundles = await bundlesOf(asked.map(personDid));
      const results = asked.map((did) => {
        const bundle = bundles.get(personDid(did));
        return `{"did":${JSON.stringify(readAsText(did) ?? '')},"found":${Boolean(bundle)}${bundle ? `,"bundle":${bundle}` : ''}}`;
      });
      return `{"results":[${results.join(',')}]}`;
    },
  };
}
export type Bundles = ReturnType<typeof createBundles>;
