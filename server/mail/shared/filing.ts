/**
 * What came in the last milliseconds is filed together. Nearly always that is one statement: whoever has little waiting has room for more, and
 * what is new is no repeat. The rest is for `carefulFiling`.
 */
import type { Did } from '../../../src/foundation/records';
import type { Allowances } from '../../allowances';
import { fingerprint } from '../../credentials';
import type { Disk } from '../../disk';
import type { Settings } from '../../settings';
import type { Siblings } from '../../siblings';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import { deliveryId, type Filed, type Letter, ROOM_PER_READER } from '../mailbox';
import { MOST_FOR_UNKNOWN, STRANGE_SHARE } from '../mailboxRoom';
import { createCarefulFiling } from './carefulFiling';
import { createLoop, listOf } from './statements';

export type Filing = {
  letter: Letter;
  sender: Did;
  recipients: readonly Did[];
  quiet: boolean;
};
type Waiting = Filing & { resolve(results: [Did, Filed][]): void; reject(error: unknown): void };
export type Outcome = {
  /** For each letter in its order. */
  results: [Did, Filed][][];
  /** Who has mail, up to which number, and the gateways where they are. `isFound`: it was there already. */
  news: Map<Did, { n: number; places: string; isFound?: boolean }>;
};

/** Deliveries that are filed at once: more would let the others wait. */
const MOST_AT_ONCE = 3_000;
const ALREADY_THERE = '23505';

export type FilingDeps = {
  postgres: Postgres;
  siblings: Pick<Siblings, 'own' | 'tell'>;
  settings: Settings;
  disk: Disk;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  sockets(): Pick<Sockets, 'isOnline'>;
  now(): number;
  report(event: string, error: unknown): void;
  /** There is mail for somebody who may be here, up to this number. */
  onNews(recipient: Did, n: number): void;
};

export async function createFiling(deps: FilingDeps) {
  const { postgres, siblings, settings, disk, allowances, sockets, report, onNews } = deps;
  const { own } = siblings;
  // Each gateway numbers the envelopes for several people from a place of its own.
  const [block] = await postgres.query<{ n: number }>("SELECT nextval('letter_blocks') AS n");
  let lastLetter = block!.n * 2 ** 32;
  const nextLetterId = () => ++lastLetter;
  const careful = createCarefulFiling({ ...deps, nextLetterId });

  let waiting: Waiting[] = [];
  const fileSoon = createLoop(
    async () => {
      while (waiting.length) await fileNext();
    },
    (error) => report('mail could not be filed', error),
  );

  async function fileNext() {
    let deliveries = 0;
    let count = 0;
    while (count < waiting.length && deliveries < MOST_AT_ONCE) deliveries += waiting[count++]!.recipients.length;
    const batch = waiting.slice(0, count);
    waiting = waiting.slice(count);
    await fileAll(batch);
  }

  async function fileAll(batch: Waiting[]) {
    try {
      const { results, news } = await file(batch);
      tellOthers(news);
      batch.forEach((filing, i) => void filing.resolve(results[i]!));
    } catch (error) {
      // One of them may be what the database cannot take.
      if (batch.length === 1) batch[0]!.reject(error);
      else for (const filing of batch) await fileAll([filing]);
    }
  }

  async function file(batch: readonly Filing[]): Promise<Outcome> {
    let outcome: Outcome | undefined;
    try {
      outcome = await fileQuickly(batch);
    } catch (error) {
      if ((error as { code?: string }).code !== ALREADY_THERE) throw error;
    }
    if (!outcome) return careful.file(batch, true);
    const { results, news } = outcome;
    // Those whose box is not nearly empty.
    const rest: Filing[] = [];
    const at: number[] = [];
    batch.forEach((filing, i) => {
      const left = filing.recipients.filter((did) => !news.has(did));
      if (!left.length) return;
      rest.push({ ...filing, recipients: left });
      at.push(i);
    });
    if (!rest.length) return outcome;
    const others = await careful.file(rest, false);
    others.results.forEach((more, i) => void results[at[i]!]!.push(...more));
    for (const [did, one] of others.news) news.set(did, one);
    return outcome;
  }

  /** Undefined when the rules have to be asked. It is all filed or, for those who are not named in `news`, nothing. */
  async function fileQuickly(batch: readonly Filing[]): Promise<Outcome | undefined> {
    const most = Math.floor(Math.min(MOST_FOR_UNKNOWN, settings.mailboxCount * STRANGE_SHARE)) - 1;
    const mostBytes = Math.floor(settings.mailboxBytes * STRANGE_SHARE);
    const boxes = new Map<Did, { count: number; bytes: number; quiet: number }>();
    const [ids, times, readers]: [string[], number[], Did[]] = [[], [], []];
    const letters: object[] = [];
    const mail: { r: Did; b: number }[] = [];
    for (const { letter, sender, recipients, quiet } of batch) {
      const size = letter.envelope.length;
      const isThere = recipients.length === 1 && sockets().isOnline(recipients[0]!);
      if (!disk.hasRoomFor('mail') || !allowances.hasRoom(sender, size, isThere)) return undefined;
      let id: number | undefined;
      if (recipients.length > 1) {
        id = nextLetterId();
        letters.push({ id, f: sender, s: size, x: letter.expiresAt, e: letter.envelope });
      }
      const wake = letter.wake && JSON.stringify(letter.wake);
      for (const recipient of recipients) {
        const box = boxes.get(recipient) ?? { count: 0, bytes: 0, quiet: 0 };
        boxes.set(recipient, box);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        if (box.count > most || box.bytes > mostBytes) return undefined;
        ids.push(fingerprint(deliveryId(letter, recipient)));
        times.push(letter.acceptedAt);
        readers.push(recipient);
        const row = {
          r: recipient,
          b: box.count,
          k: letter.key,
          f: sender,
          a: letter.acceptedAt,
          x: letter.expiresAt,
          s: size,
          q: Number(quiet),
          w: wake,
          l: id,
          e: id ? undefined : letter.envelope,
        };
        mail.push(row);
      }
    }
    if (!boxes.size) return { results: batch.map(() => []), news: new Map() };
    const people = [...boxes.keys()].sort();
    const column = (name: 'count' | 'bytes' | 'quiet') => listOf(people.map((did) => boxes.get(did)![name]));
    const rows = await postgres.query<{ did: Did; last: number; places: string; others: number }>(
      `WITH box AS (
         INSERT INTO people AS p (did, last, count, bytes, quiet)
         SELECT did, count, count, bytes, quiet
         FROM unnest(CAST(? AS text[]), CAST(? AS int[]), CAST(? AS bigint[]), CAST(? AS int[])) AS given (did, count, bytes, quiet)
         ON CONFLICT (did) DO UPDATE
         SET last = p.last + excluded.last, count = p.count + excluded.count, bytes = p.bytes + excluded.bytes,
           quiet = p.quiet + excluded.quiet
         WHERE p.count + excluded.count <= ? AND p.bytes + excluded.bytes <= ?
         RETURNING did, last, places, (SELECT count(*) FROM gateways WHERE strpos(places, name) > 0 AND name <> ?) AS others
       ), numbered AS MATERIALIZED (
         SELECT jsonb_object_agg(did, last - CAST(CAST(? AS jsonb) ->> did AS BIGINT)) AS before,
           jsonb_object_agg(did, others > 0 OR CAST(? AS jsonb) ->> did IS NOT NULL) AS is_there
         FROM box
       ), filed AS (
         INSERT INTO mail (recipient, n, key, sender, accepted_at, expires_at, size, quiet, strange, wake, letter, envelope)
         SELECT r, CAST(before ->> r AS BIGINT) + b, k, f, a, x, s, q, 0, CASE WHEN is_there ->> r = 'true' THEN w END, l, e
         FROM json_to_recordset(?) AS one (
           r TEXT, b INTEGER, k TEXT, f TEXT, a BIGINT, x BIGINT, s INTEGER, q SMALLINT, w TEXT, l BIGINT, e TEXT
         ), numbered
         WHERE before ->> r IS NOT NULL
       ), apart AS (
         INSERT INTO letters (id, sender, size, expires_at, envelope)
         SELECT * FROM json_to_recordset(?) AS one (id BIGINT, f TEXT, s INTEGER, x BIGINT, e TEXT)
       ), known AS (
         INSERT INTO accepted SELECT id, at FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS text[])) AS one (id, at, reader)
         WHERE (SELECT before FROM numbered) ->> reader IS NOT NULL
       )
       SELECT * FROM box`,
      listOf(people),
      column('count'),
      column('bytes'),
      column('quiet'),
      most,
      mostBytes,
      own,
      JSON.stringify(Object.fromEntries(people.map((did) => [did, boxes.get(did)!.count]))),
      JSON.stringify(Object.fromEntries(people.flatMap((did) => (sockets().isOnline(did) ? [[did, 1]] : [])))),
      JSON.stringify(mail),
      JSON.stringify(letters),
      listOf(ids),
      listOf(times),
      listOf(readers),
    );
    const filed = new Map(rows.map((row) => [row.did, row]));
    let at = 0;
    const results = batch.map(({ letter, sender, recipients }) => {
      const ours: [Did, Filed][] = [];
      for (const recipient of recipients) {
        const { b } = mail[at++]!;
        const box = filed.get(recipient);
        if (!box) continue;
        const place = sockets().isOnline(recipient) ? 'here' : box.others ? 'elsewhere' : 'away';
        const n = box.last - boxes.get(recipient)!.count + b;
        ours.push([recipient, { stored: true, dropped: 0, place, n }]);
      }
      if (ours.length) allowances.use(sender, letter.envelope.length + ours.length * ROOM_PER_READER);
      return ours;
    });
    return { results, news: new Map(rows.map(({ did, last, places }) => [did, { n: last, places }])) };
  }

  /** Each gateway hears who has mail there. */
  function tellOthers(news: Outcome['news']) {
    const words = new Map<string, (string | number)[]>();
    for (const [did, { n, places, isFound }] of news) {
      if (isFound) onNews(did, n);
      for (const name of places.split(' ')) {
        if (!name || name === own) continue;
        const text = words.get(name);
        if (text) text.push(did, n);
        else words.set(name, [did, n]);
      }
    }
    for (const [gateway, text] of words) siblings.tell('mail', text.join(' '), gateway);
  }

  return (filing: Filing) =>
    new Promise<[Did, Filed][]>((resolve, reject) => {
      waiting.push({ ...filing, resolve, reject });
      void fileSoon();
    });
}
