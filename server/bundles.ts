/** The public keys by which people start to write to each other. Served whole, as they were published. */
import { createQueues } from '../src/foundation/queues';
import { readAsText, readFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import type { Connection, FrameHandlers } from './connection';
import { personDid } from './credentials';
import type { Disk } from './disk';
import { LITTLE_BYTES, type Sources } from './sources';
import { one, type Store } from './store/store';
import { storedLimits } from './storedLimits';

const MOST_BYTES = 512 * 1024;
const MOST_LOOKED_UP = 16;

type Deps = { store: Store; disk: Disk; sources: Sources };

export function createBundles({ store: { query, committed }, disk, sources }: Deps) {
  const inTurnOf = createQueues();
  /** The one that was sent last counts, also when two come at once. */
  const publish: FrameHandlers['PublishBundle'] = (connection, { bundle }) =>
    inTurnOf(connection.did, () => keep(connection, bundle));

  async function keep(connection: Connection, bundle: unknown): Promise<void> {
    const reject = (reason: string) => connection.send({ event: 'BUNDLE_REJECTED', reason });
    const key = readFields(bundle)?.identity_key;
    if (typeof key !== 'string' || key.toLowerCase() !== connection.identityKey)
      return reject('the bundle belongs to another key');
    const text = JSON.stringify(bundle);
    const bytes = Buffer.byteLength(text);
    if (bytes > MOST_BYTES) return reject('the bundle is too large');
    const { did } = connection;
    const known = await one(
      query<{ bytes: number }>('SELECT octet_length(bundle) AS bytes FROM bundles WHERE did = ?', did),
    );
    const old = known?.bytes ?? 0;
    const added = bytes - old + (known ? 0 : storedLimits.bundles.bytes);
    // Whoever is here already goes on being reached.
    const isNew = added > old;
    if (
      added > Math.min(old, LITTLE_BYTES) &&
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

  /** As JSON text, by the DID. */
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
     * One entry per DID as it was asked, JSON text. Most of them are decoys, so an odd one is simply not found: an error would make the client ask for the real one alone.
     */
    async lookup(dids: unknown): Promise<string> {
      const asked = Array.isArray(dids) ? dids.slice(0, MOST_LOOKED_UP) : [];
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
