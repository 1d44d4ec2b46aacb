/**
 * Remembers from which networks the owner of an account copy has logged in. From there, the owner can still sign in while attackers
 * elsewhere enter so many wrong passwords that everybody else is refused. Only hashes are stored. Without the gateway's secret, they reveal
 * no network.
 */
import { createHmac, randomBytes } from 'node:crypto';
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import type { Clock } from './clock';
import { secretFrom } from './credentials';
import type { Sources } from './sources';
import type { Store } from './store/store';
import { storedLimits } from './storedLimits';

const IP_NETWORK_OF_LOGIN_REMEMBERED_FOR_MS = 90 * 86_400_000;
const MIN_UPDATE_INTERVAL_OF_LAST_LOGIN_FROM_NETWORK_MS = 86_400_000;

/**
 * Returns the first three parts of an IP address, by which the gateway recognises the network of a login. Providers often give their
 * customers a new address, mostly one nearby, so the whole address would not be recognised.
 */
const surroundings = (address: string) => address.split(/[.:]/, 3).join(' ');

type Deps = {
  store: Store;
  sources: Pick<Sources, 'add' | 'hasRoom'>;
  chores: Chores;
  clock: Pick<Clock, 'now' | 'earliest'>;
};

export function createLoginNetworks({ store, sources, chores, clock }: Deps) {
  const { query } = store;
  let secret: string | undefined;
  async function hashOf(did: Did, address: string) {
    secret ??= await secretFrom(store, 'homes', () => randomBytes(32).toString('hex'));
    return createHmac('sha256', secret)
      .update(`${did} ${surroundings(address)}`)
      .digest('base64url');
  }
  chores.every(3_600_000, () =>
    query('DELETE FROM homes WHERE at <= ?', clock.earliest() - IP_NETWORK_OF_LOGIN_REMEMBERED_FOR_MS),
  );

  return {
    /**
     * Stores from which network a person has logged in, if there is an account copy of this person. Without a copy, nobody can guess at its
     * password.
     */
    async note(did: Did, address: string) {
      const { bytes } = storedLimits.homes;
      if (!sources.hasRoom(did, bytes)) return;
      const noted = await query(
        `INSERT INTO homes SELECT CAST(? AS TEXT), CAST(? AS BIGINT) WHERE EXISTS (SELECT 1 FROM vault_copies WHERE did = ?)
         ON CONFLICT (hash) DO UPDATE SET at = excluded.at WHERE homes.at < excluded.at - ${MIN_UPDATE_INTERVAL_OF_LAST_LOGIN_FROM_NETWORK_MS} RETURNING at`,
        await hashOf(did, address),
        clock.now(),
        did,
      );
      sources.add(did, noted.length * bytes);
    },
    async knows(did: Did, address: string): Promise<boolean> {
      const sql = 'SELECT 1 FROM homes WHERE hash = ? AND at > ?';
      return (
        (await query(sql, await hashOf(did, address), clock.earliest() - IP_NETWORK_OF_LOGIN_REMEMBERED_FOR_MS))
          .length > 0
      );
    },
  };
}
