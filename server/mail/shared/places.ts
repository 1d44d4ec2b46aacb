/**
 * Tells the database at which gateways people are connected. A gateway that stores envelopes for them reads it there, and tells those
 * gateways.
 */
import type { Did } from '../../../src/foundation/records';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import { createLoop, listOf, WITHOUT_DISK_WAIT_SQL } from './statements';

type Deps = {
  postgres: Postgres;
  own: string;
  sockets(): Pick<Sockets, 'isOnline' | 'dids'>;
  report(event: string, error: unknown): void;
  /** The database now lists these people as connected here. */
  onPlaced(dids: readonly Did[]): void;
};

export function createPlaces({ postgres, own, sockets, report, onPlaced }: Deps) {
  /** `placed`: people whom the database lists as connected here. `moving`: people for whom this may have changed. */
  const placed = new Set<Did>();
  let moving = new Set<Did>();

  const placeSoon = createLoop(
    async () => {
      const dids = [...moving].sort();
      moving = new Set();
      try {
        await place(dids);
      } catch (error) {
        for (const did of dids) moving.add(did);
        throw error;
      }
    },
    (error) => report('the database could not hear who is here', error),
  );

  /** The database may list people who have left, or may lack others. */
  let isOutdated = false;
  async function place(dids: readonly Did[]) {
    if (isOutdated) {
      isOutdated = false;
      try {
        await postgres.query(
          `UPDATE people SET places = replace(places, ?, '') WHERE strpos(places, ?) > 0`,
          ` ${own}`,
          own,
        );
      } catch (error) {
        isOutdated = true;
        throw error;
      }
      // Also forgets people who were added while the query was running.
      placed.clear();
      dids = [...sockets().dids()].sort();
    }
    const come = dids.filter((did) => sockets().isOnline(did) && !placed.has(did));
    const gone = dids.filter((did) => !sockets().isOnline(did) && placed.has(did));
    if (come.length) {
      await postgres.query(
        `INSERT INTO people (did, places) SELECT did, ? FROM unnest(CAST(? AS text[])) AS did, ${WITHOUT_DISK_WAIT_SQL}
           ON CONFLICT (did) DO UPDATE SET places = excluded.places || (
             SELECT coalesce(string_agg(' ' || name, ''), '') FROM gateways WHERE name <> ? AND strpos(people.places, name) > 0)`,
        ` ${own}`,
        listOf(come),
        own,
      );
      for (const did of come) placed.add(did);
      onPlaced(come);
    }
    if (!gone.length) return;
    // Removed before the query, so that people who reconnect meanwhile are listed again.
    for (const did of gone) placed.delete(did);
    try {
      await postgres.query(
        `UPDATE people SET places = replace(places, ?, '')
         FROM (SELECT did FROM people, ${WITHOUT_DISK_WAIT_SQL} WHERE did = ANY (CAST(? AS text[])) ORDER BY did FOR UPDATE OF people) AS one
         WHERE people.did = one.did`,
        ` ${own}`,
        listOf(gone),
      );
    } catch (error) {
      for (const did of gone) placed.add(did);
      throw error;
    }
  }

  function move(did: Did) {
    moving.add(did);
    void placeSoon();
  }

  return {
    has: (did: Did) => placed.has(did),
    /** This person has connected or disconnected. */
    move,
    /** Lists everybody again, because the database may have lost some of this in a crash. */
    placeAnew() {
      placed.clear();
      isOutdated = true;
      void placeSoon();
    },
  };
}
export type Places = ReturnType<typeof createPlaces>;
