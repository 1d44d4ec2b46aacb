/**
 * Keeps a list in the database of who is connected to which gateway. A gateway that stores an envelope reads there which gateways it has to
 * tell.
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
  /**
   * Called after these people were entered in the database's list as connected to this gateway. Only from then on may their mailboxes be
   * read.
   */
  onPlaced(dids: readonly Did[]): void;
};

export function createPlaces({ postgres, own, sockets, report, onPlaced }: Deps) {
  /**
   * `placed`: people whom the database lists as connected to this gateway. `moving`: people who have connected or disconnected since, so
   * that their entry may have to change.
   */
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

  /**
   * True if the database may have crashed. Its list of the people who are connected to this gateway may then be wrong, and has to be
   * written again.
   */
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
      // The database now lists nobody as connected to this gateway, so `placed` has to be empty, too. It is cleared after the query,
      // because people may have been added to it meanwhile.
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
    // These people have disconnected. They are deleted from `placed` before the query deletes them from the database's list of connected
    // people. So if one of them reconnects while the query runs, they are entered in that list again.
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
    /** Call this when a person has connected or disconnected, so that the database is told. */
    move,
    /** Tells the database again who is connected to this gateway, because it may have lost some entries in a crash. */
    placeAnew() {
      placed.clear();
      isOutdated = true;
      void placeSoon();
    },
  };
}
export type Places = ReturnType<typeof createPlaces>;
