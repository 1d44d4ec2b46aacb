/**
 * The networks in which the owners of account copies have logged in, so that nobody keeps them out from elsewhere. Only hashes
 * lie here: without the gateway's secret they name no network.
 */
import { createHmac, randomBytes } from 'node:crypto';
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import type { Clock } from './clock';
import { secretFrom } from './credentials';
import type { Sources } from './sources';
import type { Store } from './store/store';
import { storedLimits } from './storedLimits';

const KEPT_MS = 90 * 86_400_000;
const NOTE_AGAIN_MS = 86_400_000;

/** Providers give a line other addresses now and then, mostly near the old one. */
const surroundings = (address: string) => address.split(/[.:]/, 3).join(' ');

type Deps = {
  store: Store;
  sources: Pick<Sources, 'add' | 'hasRoom'>;
  chores: Chores;
  clock: Pick<Clock, 'now' | 'earliest'>;
};

export function createHomes({ store, sources, chores, clock }: Deps) {
  const { query } = store;
  let secret: string | undefined;
  async function hashOf(did: Did, address: string) {
    secret ??= await secretFrom(store, 'homes', () => randomBytes(32).toString('hex'));
    return createHmac('sha256', secret)
      .update(`${did} ${surroundings(address)}`)
      .digest('base64url');
  }
  chores.every(3_600_000, () => query('DELETE FROM homes WHERE at <= ?', clock.earliest() - KEPT_MS));

  return {
    /** Only for those who have a copy that others may guess at. */
    async note(did: Did, address: string) {
      const { bytes } = storedLimits.homes;
      if (!sources.hasRoom(did, bytes)) return;
      const noted = await query(
        `INSERT INTO homes SELECT CAST(? AS TEXT), CAST(? AS BIGINT) WHERE EXISTS (SELECT 1 FROM vault_copies WHERE did = ?)
         ON CONFLICT (hash) DO UPDATE SET at = excluded.at WHERE homes.at < excluded.at - ${NOTE_AGAIN_MS} RETURNING at`,
        await hashOf(did, address),
        clock.now(),
        did,
      );
      sources.add(did, noted.length * bytes);
    },
    async knows(did: Did, address: string): Promise<boolean> {
      const sql = 'SELECT 1 FROM homes WHERE hash = ? AND at > ?';
      return (await query(sql, await hashOf(did, address), clock.earliest() - KEPT_MS)).length > 0;
    },
  };
}
