/** The public keys by which people start to write to each other. Served whole, as they were published. */
import { readAsText, readFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import { personDid } from './credentials';
import type { Disk } from './disk';
import type { FrameHandlers } from './sockets';
import type { Sources } from './sources';
import type { Sqlite } from './store/sqlite/sqliteStore';

const MOST_BYTES = 512 * 1024;
const MOST_LOOKED_UP = 16;

type Deps = { sqlite: Sqlite; disk: Disk; sources: Sources; now(): number };

export function createBundles({ sqlite, disk, sources, now }: Deps) {
  const put = sqlite.write('INSERT OR REPLACE INTO bundles VALUES (?, ?, ?)');
  const sizeOf = sqlite.read<{ bytes: number }>('SELECT octet_length(bundle) AS bytes FROM bundles WHERE did = ?');
  const get = sqlite.read<{ bundle: string }>('SELECT bundle FROM bundles WHERE did = ?');

  /** As JSON text. */
  const bundleOf = (did: Did | undefined) => did && get.one(did)?.bundle;

  const publish: FrameHandlers['PublishBundle'] = (connection, { bundle }) => {
    const reject = (reason: string) => connection.send({ event: 'BUNDLE_REJECTED', reason });
    const key = readFields(bundle)?.identity_key;
    if (typeof key !== 'string' || key.toLowerCase() !== connection.identityKey)
      return reject('the bundle belongs to another key');
    const text = JSON.stringify(bundle);
    if (text.length > MOST_BYTES) return reject('the bundle is too large');
    const { did } = connection;
    const old = sizeOf.one(did)?.bytes ?? 0;
    const added = text.length - old;
    // Whoever is here already goes on being reached.
    if (added > old && !(disk.hasRoomFor('mail') && sources.hasRoom(did, added)))
      return reject('the gateway has no room left');
    put(did, text, now());
    sources.add(did, added);
    sqlite.afterCommit(() => connection.send({ event: 'BUNDLE_STORED', did }));
  };

  return {
    publish,
    of: (did: string) => bundleOf(personDid(did)),
    /**
     * One entry per DID as it was asked, JSON text. Most of them are decoys, so an odd one is simply not found: an error would make the client ask for the real one alone.
     */
    lookup(dids: unknown): string {
      const asked = Array.isArray(dids) ? dids.slice(0, MOST_LOOKED_UP) : [];
      const results = asked.map((did) => {
        const bundle = bundleOf(personDid(did));
        return `{"did":${JSON.stringify(readAsText(did) ?? '')},"found":${Boolean(bundle)}${bundle ? `,"bundle":${bundle}` : ''}}`;
      });
      return `{"results":[${results.join(',')}]}`;
    },
  };
}
export type Bundles = ReturnType<typeof createBundles>;
