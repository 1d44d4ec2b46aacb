/** Reads waiting envelopes from the database for people who are connected. One query reads them for many people. */
import type { Did } from '../../../src/foundation/records';
import { createFairQueue } from '../../fairQueue';
import { MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND, type Sockets } from '../../sockets';
import type { Sources } from '../../sources';
import type { Postgres } from '../../store/postgres/postgresStore';
import { isThere } from '../../store/store';
import {
  MAX_ENVELOPES_PER_MAILBOX_PAGE,
  MAX_MAILBOX_PAGE_BYTES,
  type Mailbox,
  type MailboxItem,
  type PageOptions,
} from '../mailbox';
import { createLoop, listOf } from './statements';

type Reading = { did: Did; after: number; take: Parameters<Mailbox['after']>[2] } & PageOptions;
type Row = Omit<MailboxItem, 'n' | 'wake'> & {
  reader: number;
  last: number;
  n: number | null;
  size: number;
  wake: string | null;
};

const bytesOf = ({ mostBytes = MAX_MAILBOX_PAGE_BYTES }: Reading) => Math.min(mostBytes, MAX_MAILBOX_PAGE_BYTES);

/**
 * For how many people one query reads envelopes. Each of them may get a full page of envelopes, and all these pages are in memory at the
 * same time.
 */
const MAX_MAILBOXES_READ_PER_QUERY = 60;
/** How many people one query checks for waiting envelopes. It does not read these envelopes, so it can check many people. */
export const MAX_MAILBOXES_CHECKED_FOR_ENVELOPES_PER_QUERY = 2_000;

type Deps = {
  postgres: Postgres;
  /**
   * Whether the database already lists this person as connected to this gateway. The mailbox must not be read before that. Otherwise
   * another gateway could store an envelope just after it was read, and would not tell this one.
   */
  isPlaced(did: Did): boolean;
  sockets(): Pick<Sockets, 'isOnline'>;
  sources: Pick<Sources, 'surroundingsOf'>;
  isRemoved(did: Did, n: number, key: string): boolean;
  report(event: string, error: unknown): void;
};

export function createReading({ postgres, isPlaced, isRemoved, sockets, sources, report }: Deps) {
  const unplaced = new Map<Did, Reading[]>();
  /**
   * People who have asked for their envelopes, and for whom nobody has looked yet whether any are waiting. IP networks take turns, so that
   * nobody has to wait for hundreds of people in another network.
   */
  const newcomers = createFairQueue<Reading>();
  /** People for whom the gateway has found waiting envelopes, which it still has to read. */
  const withEnvelopes = createFairQueue<Reading>();
  /**
   * For how many people the next query reads envelopes. If the last query read many bytes, these are fewer, because people who connect
   * meanwhile have to wait until the query has ended.
   */
  let most = MAX_MAILBOXES_READ_PER_QUERY;
  let current: Promise<void> = Promise.resolve();

  const add = (lanes: typeof newcomers, all: readonly Reading[]) => {
    for (const one of all) lanes.add(sources.surroundingsOf(one.did), one);
  };
  function take(lanes: typeof newcomers, count: number): Reading[] {
    const taken: Reading[] = [];
    while (taken.length < count && !lanes.isEmpty()) {
      const one = lanes.take()!;
      if (isPlaced(one.did)) taken.push(one);
      else waitForPlace(one);
    }
    return taken;
  }
  function waitForPlace(one: Reading) {
    if (sockets().isOnline(one.did)) unplaced.set(one.did, [...(unplaced.get(one.did) ?? []), one]);
  }

  const readSoon = createLoop(
    async () => {
      while (!newcomers.isEmpty() || !withEnvelopes.isEmpty()) {
        const news = take(newcomers, MAX_MAILBOXES_CHECKED_FOR_ENVELOPES_PER_QUERY);
        if (news.length <= most) add(withEnvelopes, news);
        else await requeueOnError(newcomers, news, lookUp(news));
        const ready = take(withEnvelopes, most);
        if (!ready.length) continue;
        current = readAll(ready);
        await requeueOnError(withEnvelopes, ready, current);
      }
    },
    (error) => report('mail could not be read', error),
  );

  async function requeueOnError(lanes: typeof newcomers, all: readonly Reading[], work: Promise<void>) {
    try {
      await work;
    } catch (error) {
      add(lanes, all);
      throw error;
    }
  }

  /**
   * Finds out for whom no envelopes are waiting, and tells them so. When everybody reconnects at the same moment, people with messages then
   * need not wait for all the others.
   */
  async function lookUp(all: readonly Reading[]) {
    const rows = await postgres.query<{ reader: number; last: number; has_news: boolean }>(
      `SELECT reader, last, last > after AND ${isThere('FROM mail WHERE recipient = asked.did AND n > after')} AS has_news
       FROM unnest(CAST(? AS text[]), CAST(? AS bigint[])) WITH ORDINALITY AS asked (did, after, reader)
       JOIN people ON people.did = asked.did`,
      listOf(all.map(({ did }) => did)),
      listOf(all.map(({ after }) => after)),
    );
    const rest = new Set(all);
    for (const { reader, last, has_news } of rows) {
      const one = all[reader - 1]!;
      if (has_news) continue;
      rest.delete(one);
      one.take([], last);
    }
    add(withEnvelopes, [...rest]);
  }

  async function readAll(all: Reading[]) {
    const rows = await postgres.query<Row>(
      `SELECT reader, people.last, page.n, page.key, page.accepted_at AS "acceptedAt", page.expires_at AS "expiresAt", page.size,
         page.wake, coalesce(page.envelope, letters.envelope) AS envelope
       FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS int[])) WITH ORDINALITY
         AS asked (did, after, most_bytes, from_friends, reader)
       JOIN people ON people.did = asked.did
       LEFT JOIN LATERAL (
         SELECT * FROM (
           SELECT *, sum(size) OVER (ORDER BY n) - size AS bytes_before FROM (
             SELECT * FROM mail WHERE recipient = asked.did AND n > asked.after
             AND CASE from_friends WHEN 0 THEN true
               ELSE ${isThere('FROM friends WHERE did = asked.did AND friend = sender')} END
             ORDER BY n LIMIT ${MAX_ENVELOPES_PER_MAILBOX_PAGE}
           ) AS first
         ) AS summed WHERE bytes_before < most_bytes
       ) AS page ON true
       LEFT JOIN letters ON letters.id = page.letter
       ORDER BY reader, page.n`,
      listOf(all.map(({ did }) => did)),
      listOf(all.map(({ after }) => after)),
      listOf(all.map(bytesOf)),
      listOf(all.map(({ fromFriends = false }) => Number(fromFriends))),
    );
    const found = all.map(() => ({ page: [] as MailboxItem[], rows: 0, bytes: 0, last: 0 }));
    for (const { reader, last, n, size, wake, key, acceptedAt, expiresAt, envelope } of rows) {
      const one = found[reader - 1]!;
      one.last = last;
      if (n === null) continue;
      one.rows++;
      one.bytes += size;
      if (isRemoved(all[reader - 1]!.did, n, key)) continue;
      // The fields are copied one by one, because the operator `...` is slow for so many rows.
      one.page.push({ n, key, acceptedAt, expiresAt, envelope, wake: wake ? JSON.parse(wake) : undefined });
    }
    const usual = found.reduce((sum, { bytes }) => sum + bytes, 1) / all.length;
    most = Math.max(
      1,
      Math.min(MAX_MAILBOXES_READ_PER_QUERY, 2 * most, Math.floor(MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND / usual)),
    );
    let sent = 0;
    for (const [i, reading] of all.entries()) {
      const { page, rows: count, bytes, last } = found[i]!;
      reading.take(page, count < MAX_ENVELOPES_PER_MAILBOX_PAGE && bytes < bytesOf(reading) ? last : undefined);
      sent += bytes;
      if (sent < MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND) continue;
      sent = 0;
      await new Promise(setImmediate);
    }
  }

  return {
    read(reading: Reading) {
      if (!isPlaced(reading.did)) return waitForPlace(reading);
      add(newcomers, [reading]);
      void readSoon();
    },
    /**
     * Call this when the database lists these people as connected to this gateway. If they have asked for their envelopes, these are read
     * now.
     */
    readFor(dids: readonly Did[]) {
      for (const did of dids) {
        add(newcomers, unplaced.get(did) ?? []);
        unplaced.delete(did);
      }
      void readSoon();
    },
    /**
     * Call this when a connection of this person has ended. If it was the last one, the envelopes that this person has requested need not
     * be read any more.
     */
    forget(did: Did) {
      if (!sockets().isOnline(did)) unplaced.delete(did);
    },
    /** Resolves when the query for envelopes that is running now has ended. */
    done: () => current.catch(() => {}),
  };
}
