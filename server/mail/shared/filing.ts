/**
 * What came in the last milliseconds is filed together. Nearly always that is one statement: whoever has little waiting has room for more, and
 * what is new is no repeat. The rest is for `carefulFiling`.
 */
import type { Did } from '../../../src/foundation/records';
import { isAway, tookTooLong } from '../../store/postgres/postgresStore';
import { type Filed, ROOM_PER_READER } from '../mailbox';
import { MOST_FOR_UNKNOWN, STRANGE_SHARE } from '../mailboxRoom';
import { createCarefulFiling, type Filing, type FilingDeps, type Outcome } from './carefulFiling';
import { createIds } from './ids';
import { createLoop, createPieces, listOf, NO_PIECE, noteRoom, pieceOf } from './statements';

type Waiting = Filing & { resolve(results: [Did, Filed][]): void; reject(error: unknown): void };
/** Deliveries that are filed at once: more would let the others wait. */
const MOST_AT_ONCE = 3_000;
const MOST_SIZE_AT_ONCE = 8 * 1024 * 1024;
/** Of their box, for people who are connected: they read on, and name what they have saved now and then. */
const SHARE_OF_READERS = 0.2;
const ALREADY_THERE = '23505';

type Piece = { from: number; length: number };
/** `place` counts the letters that one person gets at once. */
type Row = { filing: Filing; recipient: Did; place: number; id: number; text: Piece; wake: Piece };

/** Whose box is not nearly empty is passed over, and not in the answer. */
const FILE = `
  WITH others AS MATERIALIZED (
    SELECT string_agg(name, '|') AS names FROM gateways WHERE name <> ?
  ), box AS (
    INSERT INTO people AS p (did, last, count, bytes, quiet)
    SELECT did, count, count, bytes, quiet
    FROM unnest(CAST(? AS text[]), CAST(? AS int[]), CAST(? AS bigint[]), CAST(? AS int[])) AS given (did, count, bytes, quiet)
    ON CONFLICT (did) DO UPDATE
    SET last = p.last + excluded.last, count = p.count + excluded.count, bytes = p.bytes + excluded.bytes,
      quiet = p.quiet + excluded.quiet
    WHERE p.count + excluded.count <= CASE WHEN p.places <> '' THEN CAST(? AS int) ELSE CAST(? AS int) END
      AND p.bytes + excluded.bytes <= ?
    RETURNING did, last, places, coalesce(places ~ (SELECT names FROM others), false) AS is_elsewhere
  ), numbered AS MATERIALIZED (
    SELECT jsonb_object_agg(did, last - CAST(CAST(? AS jsonb) ->> did AS BIGINT)) AS before FROM box
  ), filed AS (
    INSERT INTO mail (recipient, n, key, sender, accepted_at, expires_at, size, quiet, strange, letter, envelope, wake)
    SELECT reader, CAST(before ->> reader AS BIGINT) + place, key, sender, accepted_at, expires_at, size, quiet, 0,
      nullif(letter, 0), ${pieceOf('bytes', 'text_from', 'text_length')},
      ${pieceOf('bytes', 'wake_from', 'wake_length')}
    FROM numbered, (SELECT CAST(? AS bytea) AS bytes) AS texts, unnest(
      CAST(? AS text[]), CAST(? AS int[]), CAST(? AS text[]), CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS bigint[]),
      CAST(? AS int[]), CAST(? AS int[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS int[]), CAST(? AS int[]), CAST(? AS int[])
    ) AS one (
      reader, place, key, sender, accepted_at, expires_at, size, quiet, letter, text_from, text_length, wake_from, wake_length
    )
    WHERE before ->> reader IS NOT NULL
    RETURNING sender, size, mail.letter
  ), apart AS (
    INSERT INTO letters (id, sender, size, expires_at, envelope)
    SELECT id, sender, size, expires_at, ${pieceOf('bytes', 'text_from', 'text_length')}
    FROM (SELECT CAST(? AS bytea) AS bytes) AS texts, unnest(
      CAST(? AS bigint[]), CAST(? AS text[]), CAST(? AS int[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS int[])
    ) AS one (id, sender, size, expires_at, text_from, text_length)
    -- The others are for boxes that are passed over, and come again with the rest.
    WHERE id IN (SELECT letter FROM filed)
    RETURNING sender, size
  ), noted AS (
    ${noteRoom('filed', 'apart')}
  ), known AS (
    INSERT INTO accepted (id, at)
    SELECT id, at FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS text[])) AS one (id, at, reader)
    WHERE (SELECT before FROM numbered) ->> reader IS NOT NULL
  )
  SELECT * FROM box`;

export async function createFiling(deps: FilingDeps) {
  const { postgres, siblings, settings, disk, allowances, sockets, report, onNews } = deps;
  const { own } = siblings;
  // Each gateway numbers the envelopes for several people from a place of its own.
  const [block] = await postgres.query<{ n: number }>("SELECT nextval('letter_blocks') AS n");
  let lastLetter = block!.n * 2 ** 32;
  const nextLetterId = () => ++lastLetter;
  const idsOf = await createIds(deps);
  const careful = createCarefulFiling({ ...deps, nextLetterId, idsOf });

  let waiting: Waiting[] = [];
  const fileSoon = createLoop(
    async () => {
      while (waiting.length) await fileNext();
    },
    (error) => report('mail could not be filed', error),
  );

  async function fileNext() {
    let deliveries = 0;
    let size = 0;
    let count = 0;
    while (count < waiting.length && deliveries < MOST_AT_ONCE && size < MOST_SIZE_AT_ONCE) {
      const { letter, recipients } = waiting[count++]!;
      deliveries += recipients.length;
      size += letter.envelope.length;
    }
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
      // Nobody is refused because of that.
      if (isAway(error) && !tookTooLong(error)) return fileAll(batch);
      // One of them may be what the database cannot take.
      if (batch.length > 1) for (const filing of batch) await fileAll([filing]);
      else if (tookTooLong(error) && (await isBusy())) return fileAll(batch);
      else batch[0]!.reject(error);
    }
  }

  /** Whether it takes the database as long to write anything else. */
  async function isBusy(): Promise<boolean> {
    try {
      await postgres.inTime.query('UPDATE gateways SET name = name WHERE name = ?', own);
      return false;
    } catch {
      return true;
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
    const mostThere = Math.floor(settings.mailboxCount * SHARE_OF_READERS);
    const mostBytes = Math.floor(settings.mailboxBytes * STRANGE_SHARE);
    const boxes = new Map<Did, { count: number; bytes: number; quiet: number }>();
    const mail: Row[] = [];
    const apart: { id: number; filing: Filing; text: Piece }[] = [];
    const [texts, textsApart] = [createPieces(), createPieces()];
    for (const filing of batch) {
      const { letter, sender, recipients, quiet } = filing;
      const size = letter.envelope.length;
      const isThere = recipients.length === 1 && sockets().isOnline(recipients[0]!);
      if (!disk.hasRoomFor('mail') || !allowances.hasRoom(sender, size, isThere)) return undefined;
      let id = 0;
      let text = NO_PIECE;
      if (recipients.length === 1) text = texts.add(letter.envelope);
      else if (recipients.length) {
        id = nextLetterId();
        apart.push({ id, filing, text: textsApart.add(letter.envelope) });
      }
      const wake = letter.wake ? texts.add(JSON.stringify(letter.wake)) : NO_PIECE;
      for (const recipient of recipients) {
        const box = boxes.get(recipient) ?? { count: 0, bytes: 0, quiet: 0 };
        boxes.set(recipient, box);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        if (box.count > most || box.bytes > mostBytes) return undefined;
        mail.push({ filing, recipient, place: box.count, id, text, wake });
      }
    }
    if (!boxes.size) return { results: batch.map(() => []), news: new Map() };
    const people = [...boxes.keys()].sort();
    const box = (name: 'count' | 'bytes' | 'quiet') => listOf(people.map((did) => boxes.get(did)![name]));
    const column = (of: (row: Row) => string | number) => listOf(mail.map(of));
    const columnApart = (of: (row: (typeof apart)[number]) => string | number) => listOf(apart.map(of));
    const ids = mail.flatMap(({ filing: { letter }, recipient }) =>
      idsOf(letter, recipient).map((id) => ({ id, at: letter.acceptedAt, recipient })),
    );
    const rows = await postgres.inTime.query<{ did: Did; last: number; places: string; is_elsewhere: boolean }>(
      FILE,
      own,
      listOf(people),
      box('count'),
      box('bytes'),
      box('quiet'),
      mostThere,
      most,
      mostBytes,
      JSON.stringify(Object.fromEntries(people.map((did) => [did, boxes.get(did)!.count]))),
      texts.all(),
      column(({ recipient }) => recipient),
      column(({ place }) => place),
      column(({ filing }) => filing.letter.key),
      column(({ filing }) => filing.sender),
      column(({ filing }) => filing.letter.acceptedAt),
      column(({ filing }) => filing.letter.expiresAt),
      column(({ filing }) => filing.letter.envelope.length),
      column(({ filing }) => Number(filing.quiet)),
      column(({ id }) => id),
      column(({ text }) => text.from),
      column(({ text }) => text.length),
      column(({ wake }) => wake.from),
      column(({ wake }) => wake.length),
      textsApart.all(),
      columnApart(({ id }) => id),
      columnApart(({ filing }) => filing.sender),
      columnApart(({ filing }) => filing.letter.envelope.length),
      columnApart(({ filing }) => filing.letter.expiresAt),
      columnApart(({ text }) => text.from),
      columnApart(({ text }) => text.length),
      listOf(ids.map(({ id }) => id)),
      listOf(ids.map(({ at }) => at)),
      listOf(ids.map(({ recipient }) => recipient)),
    );
    const filed = new Map(rows.map((row) => [row.did, row]));
    let at = 0;
    const results = batch.map(({ letter, sender, recipients }) => {
      const ours: [Did, Filed][] = [];
      for (const recipient of recipients) {
        const { place } = mail[at++]!;
        const box = filed.get(recipient);
        if (!box) continue;
        const n = box.last - boxes.get(recipient)!.count + place;
        const where = sockets().isOnline(recipient) ? 'here' : box.is_elsewhere ? 'elsewhere' : 'away';
        ours.push([recipient, { stored: true, dropped: 0, place: where, n }]);
      }
      if (ours.length) allowances.use(sender, letter.envelope.length + ours.length * ROOM_PER_READER, true);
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
