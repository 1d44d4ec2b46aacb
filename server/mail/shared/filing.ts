/**
 * Stores all envelopes that arrived in the last milliseconds together. For nearly all of them, one statement is enough: their recipients'
 * mailboxes have few envelopes, so there is space, and they are no duplicates. All others go to `carefulFiling`, which is slower. They wait
 * in a queue of their own, so that a flood into one full mailbox delays nobody else.
 */
import type { Did } from '../../../src/foundation/records';
import { isAway, tookTooLong } from '../../store/postgres/postgresStore';
import { type Filed, fingerprintOf, RESULT_FOR_FLEETING_SIGNAL } from '../mailbox';
import { MAX_ENVELOPES_FOR_NEVER_CONNECTED_PERSON, NO_STRANGER_CHECK_BELOW_USED_MAILBOX_SHARE } from '../mailboxRoom';
import { createCarefulFiling, type Filing, type FilingDeps, type Outcome } from './carefulFiling';
import { createEnvelopeQueue, createFriendsFirstQueue, type EnvelopeQueue } from './envelopeQueues';
import {
  createLoop,
  createPieces,
  EMPTY_TEXT_POSITION_IN_JOINED_TEXTS,
  EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT,
  listOf,
  noteRoom,
  pieceOf,
} from './statements';

type Results = Outcome['results'][number];
type Waiting = Filing & { resolve(results: Results | Promise<Results>): void; reject(error: unknown): void };
/** Divides an envelope into several with the same content, each for some of its recipients. */
function divide(filing: Waiting, readers: Did[][]): Waiting[] {
  const parts: Waiting[] = [];
  const filed = readers.map(
    (recipients) =>
      new Promise<Results>((resolve, reject) =>
        parts.push({ ...filing, recipients, readers: filing.recipients, resolve, reject }),
      ),
  );
  filing.resolve(Promise.all(filed).then((results) => results.flat()));
  return parts;
}
type Work = (batch: readonly Filing[]) => Promise<{ results: (Results | Promise<Results>)[]; news: Outcome['news'] }>;
/**
 * How many recipients the envelopes of one batch may have together. While a batch is being stored, new envelopes wait, and with larger
 * batches they would wait too long.
 */
const STOP_FILLING_ENVELOPE_BATCH_AT_RECIPIENTS = 3_000;
/**
 * How many recipients the envelopes of one batch may have together if `carefulFiling` stores it. These are fewer than in other batches,
 * because `carefulFiling` checks each mailbox for free space, which is slow.
 */
const STOP_FILLING_CAREFULLY_STORED_ENVELOPE_BATCH_AT_RECIPIENTS = 500;
const STOP_FILLING_ENVELOPE_BATCH_AT_BYTES = 2 * 1024 * 1024;
/**
 * Envelopes from this size on wait in a queue of their own, because the database needs as much time for one of them as for hundreds of
 * short messages.
 */
const MIN_ENVELOPE_BYTES_FOR_SLOW_QUEUE = 16_384;
/** If storing a batch of large envelopes took longer than this, the next large ones may have to wait, see `pauseAfterSlowBatch`. */
const PAUSE_IF_STORING_LARGE_ENVELOPES_EXCEEDED_MS = 20;
const MAX_PAUSE_AFTER_STORING_LARGE_ENVELOPES_MS = 1_000;
/**
 * While more envelopes are waiting than fit into one batch, an envelope to more recipients than this has to wait in the queue for large
 * envelopes, even if it is small.
 */
const MAX_RECIPIENTS_PER_FAST_QUEUE_ENVELOPE_WHILE_BUSY = 50;
/**
 * Envelopes for nearly empty mailboxes are stored quickly, without the checks of `carefulFiling`. While its owner is connected, a mailbox
 * counts as nearly empty until it has this share of the envelopes that it can have. The limit is higher than for others, because apps read
 * envelopes as soon as they arrive, but confirm them only now and then.
 */
const MAX_USED_SHARE_OF_NEARLY_EMPTY_MAILBOX_WHILE_OWNER_ONLINE = 0.2;
const POSTGRES_UNIQUE_VIOLATION_ERROR_CODE = '23505';
/** For this long after a mailbox was full, `carefulFiling` handles all new envelopes for its owner. */
const CHECK_RECENTLY_FULL_MAILBOX_CAREFULLY_FOR_MS = 5_000;
const CLEAN_UP_LIST_OF_RECENTLY_FULL_MAILBOXES_ABOVE = 10_000;

type Piece = { from: number; length: number };
/**
 * One envelope for one recipient, as it is passed to `STORE_ENVELOPE_BATCH_SQL`. `place` is 1 for the first envelope that this person gets
 * in the batch, 2 for the next, and so on.
 */
type Row = { filing: Filing; recipient: Did; place: number; id: number; text: Piece; wake: Piece };

/** Stores a batch of envelopes, but only in mailboxes that are nearly empty. Recipients with a fuller mailbox are missing in the answer. */
const STORE_ENVELOPE_BATCH_SQL = `
  WITH others AS MATERIALIZED (
    SELECT string_agg(name, '|') AS names FROM gateways WHERE name <> ?
  ), box AS (
    INSERT INTO people AS p (did, last, count, bytes, quiet)
    SELECT did, count, count, bytes, quiet
    FROM unnest(CAST(? AS text[]), CAST(? AS int[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS int[]))
      AS given (did, count, bytes, quiet, lasting)
    -- Fleeting letters are only for people who are connected.
    WHERE lasting > 0 OR EXISTS (SELECT 1 FROM people WHERE people.did = given.did AND people.places <> '')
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
    INSERT INTO accepted (id, at, source)
    SELECT id, at, source
    FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS text[])) AS one (id, at, source, reader)
    WHERE (SELECT before FROM numbered) ->> reader IS NOT NULL
  )
  SELECT * FROM box`;

export async function createFiling(deps: FilingDeps) {
  const { postgres, siblings, settings, disk, allowances, sockets, report, onNews } = deps;
  const { own } = siblings;
  // The numbers of envelopes to several people must be unique among all gateways. So each gateway reserves a range of numbers when it
  // starts.
  const [block] = await postgres.query<{ n: number }>("SELECT nextval('letter_blocks') AS n");
  let lastEnvelopeId = block!.n * 2 ** 32;
  const nextEnvelopeId = () => ++lastEnvelopeId;
  const careful = createCarefulFiling({ ...deps, nextEnvelopeId });

  /**
   * A queue of envelopes, and the work that stores them in batches, one after the other. `rest` gets the time that a batch took, and
   * returns a promise if there has to be a pause after it.
   */
  function createBatchQueue(
    waiting: EnvelopeQueue<Waiting>,
    most: number,
    work: Work,
    rest: (ms: number) => Promise<unknown> | undefined = () => undefined,
  ) {
    const fileSoon = createLoop(
      async () => {
        for (let batch = await takeNext(); batch.length; batch = await takeNext()) {
          const startedAt = performance.now();
          await fileAll(batch);
          await rest(performance.now() - startedAt);
        }
      },
      (error) => report('mail could not be filed', error),
    );

    async function takeNext() {
      await waiting.arrange?.();
      const batch: Waiting[] = [];
      let deliveries = 0;
      let size = 0;
      while (deliveries < most && size < STOP_FILLING_ENVELOPE_BATCH_AT_BYTES) {
        const filing = waiting.take();
        if (!filing) break;
        batch.push(filing);
        deliveries += filing.recipients.length;
        size += filing.size;
      }
      return batch;
    }

    async function fileAll(batch: Waiting[]) {
      try {
        const { results, news } = await work(batch);
        tellOthers(news);
        batch.forEach((filing, i) => void filing.resolve(results[i]!));
      } catch (error) {
        const again = batch.map((filing) => ({ ...filing, isAgain: true }));
        // If the database cannot be reached, the envelopes are not refused, and the gateway tries again.
        if (isAway(error) && !tookTooLong(error)) return fileAll(again);
        // If storing a batch fails, a single envelope may be the cause. So each is stored alone.
        if (batch.length > 1) for (const filing of again) await fileAll([filing]);
        else if (tookTooLong(error) && (await isBusy())) return fileAll(again);
        else batch[0]!.reject(error);
      }
    }

    return (filing: Filing) =>
      new Promise<Results>((resolve, reject) => {
        waiting.add({ ...filing, resolve, reject });
        void fileSoon();
      });
  }

  /**
   * Storing an envelope has taken too long. To find out whether the database is slow in general or only with this envelope, this changes a
   * single small row.
   */
  async function isBusy(): Promise<boolean> {
    try {
      await postgres.withoutSlowRetries.query('UPDATE gateways SET name = name WHERE name = ?', own);
      return false;
    } catch {
      return true;
    }
  }

  const fileByRules = createBatchQueue(
    createFriendsFirstQueue(postgres.query, divide),
    STOP_FILLING_CAREFULLY_STORED_ENVELOPE_BATCH_AT_RECIPIENTS,
    (batch) =>
      careful.file(
        batch,
        batch.some(({ isAgain }) => isAgain),
      ),
  );
  /**
   * People for whom envelopes wait at `carefulFiling`, or whose mailbox was full a moment ago. Further envelopes for them go there, too.
   * Otherwise these could overtake the waiting ones.
   */
  const carefulPeople = new Map<Did, { envelopes: number; until: number }>();
  const needsCare = (did: Did) => {
    const found = carefulPeople.get(did);
    return found !== undefined && (found.envelopes > 0 || found.until > performance.now());
  };

  async function askRules(filing: Filing): Promise<Results> {
    const { recipients, size, sender } = filing;
    for (const did of recipients) {
      const box = carefulPeople.get(did) ?? { envelopes: 0, until: 0 };
      carefulPeople.set(did, box);
      box.envelopes++;
    }
    let results: Results = [];
    try {
      results = await fileByRules(filing);
      return results;
    } finally {
      for (const did of recipients) carefulPeople.get(did)!.envelopes--;
      // Notes which mailboxes are full. If the sender has no storage space left, this is unknown, because all of the sender's envelopes are
      // refused then.
      if (allowances.hasRoom(sender, size))
        for (const [did, one] of results)
          if ('stored' in one && (one.dropped || !one.stored))
            carefulPeople.get(did)!.until = performance.now() + CHECK_RECENTLY_FULL_MAILBOX_CAREFULLY_FOR_MS;
      if (carefulPeople.size > CLEAN_UP_LIST_OF_RECENTLY_FULL_MAILBOXES_ABOVE)
        for (const did of carefulPeople.keys()) if (!needsCare(did)) carefulPeople.delete(did);
    }
  }

  const fileQuick: Work = async (batch) => {
    const quick = chooseQuick(batch);
    let outcome: Outcome = { results: batch.map(() => []), news: new Map() };
    let isAgain = false;
    try {
      outcome = await fileQuickly(quick);
    } catch (error) {
      if ((error as { code?: string }).code !== POSTGRES_UNIQUE_VIOLATION_ERROR_CODE) throw error;
      isAgain = true;
    }
    const { results, news } = outcome;
    const all = batch.map((filing, i): Results | Promise<Results> => {
      const filed = results[i]!;
      if (filed.length === filing.recipients.length) return filed;
      // The envelope is already in the mailboxes of some members of a group, while for the others it has to wait for `carefulFiling`. So
      // the gateway now reads it from those mailboxes, and sends it to these members without waiting for the others.
      for (const [did] of filed) news.get(did)!.isToRead = true;
      const isFiled = new Set(filed.map(([did]) => did));
      const recipients = filing.recipients.filter((did) => !isFiled.has(did));
      if (filing.item.isFleeting)
        return [...filed, ...recipients.map((did): [Did, Filed] => [did, RESULT_FOR_FLEETING_SIGNAL])];
      return askRules({ ...filing, recipients, isAgain: isAgain || filing.isAgain }).then((more) => [
        ...filed,
        ...more,
      ]);
    });
    return { results: all, news };
  };

  /**
   * Returns the envelopes of a batch with only those recipients whose mailbox can be assumed to be nearly empty. All other recipients are
   * left to `carefulFiling`.
   */
  function chooseQuick(batch: readonly Filing[]): Filing[] {
    const most = mostInBox();
    const sums = new Map<Did, { count: number; bytes: number }>();
    const allowed = batch.map((filing) => {
      const { size, sender, recipients } = filing;
      const isThere = recipients.length === 1 && sockets().isOnline(recipients[0]!);
      if (!disk.hasRoomFor('mail') || !allowances.hasRoom(sender, size, isThere)) return { ...filing, recipients: [] };
      for (const did of recipients) {
        const sum = sums.get(did) ?? { count: 0, bytes: 0 };
        sums.set(did, sum);
        sum.count++;
        sum.bytes += size;
      }
      return filing;
    });
    const others = new Set<Did>();
    for (const [did, { count, bytes }] of sums)
      if (count > most.count || bytes > most.bytes || needsCare(did)) others.add(did);
    if (!others.size) return allowed;
    return allowed.map((filing) => ({ ...filing, recipients: filing.recipients.filter((did) => !others.has(did)) }));
  }

  const mostInBox = () => ({
    count:
      Math.floor(
        Math.min(
          MAX_ENVELOPES_FOR_NEVER_CONNECTED_PERSON,
          settings.mailboxCount * NO_STRANGER_CHECK_BELOW_USED_MAILBOX_SHARE,
        ),
      ) - 1,
    bytes: Math.floor(settings.mailboxBytes * NO_STRANGER_CHECK_BELOW_USED_MAILBOX_SHARE),
  });

  /**
   * Stores a batch of envelopes by one statement, but only in mailboxes that are nearly empty, because it does not check for free space.
   */
  async function fileQuickly(batch: readonly Filing[]): Promise<Outcome> {
    const most = mostInBox();
    const mostThere = Math.floor(settings.mailboxCount * MAX_USED_SHARE_OF_NEARLY_EMPTY_MAILBOX_WHILE_OWNER_ONLINE);
    const boxes = new Map<Did, { count: number; bytes: number; quiet: number; lasting: number }>();
    const mail: Row[] = [];
    const apart: { id: number; filing: Filing; text: Piece }[] = [];
    const [texts, textsApart] = [createPieces(), createPieces()];
    for (const filing of batch) {
      const { item, size, recipients, quiet } = filing;
      let id = 0;
      let text = EMPTY_TEXT_POSITION_IN_JOINED_TEXTS;
      if (recipients.length === 1) text = texts.add(item.envelope, size);
      else if (recipients.length) {
        id = nextEnvelopeId();
        apart.push({ id, filing, text: textsApart.add(item.envelope, size) });
      }
      const wake = item.wake ? texts.add(JSON.stringify(item.wake)) : EMPTY_TEXT_POSITION_IN_JOINED_TEXTS;
      for (const recipient of recipients) {
        const box = boxes.get(recipient) ?? { count: 0, bytes: 0, quiet: 0, lasting: 0 };
        boxes.set(recipient, box);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        box.lasting += Number(!item.isFleeting);
        mail.push({ filing, recipient, place: box.count, id, text, wake });
      }
    }
    if (!boxes.size) return { results: batch.map(() => []), news: new Map() };
    const people = [...boxes.keys()].sort();
    const box = (name: 'count' | 'bytes' | 'quiet' | 'lasting') => listOf(people.map((did) => boxes.get(did)![name]));
    const column = (of: (row: Row) => string | number) => listOf(mail.map(of));
    const columnApart = (of: (row: (typeof apart)[number]) => string | number) => listOf(apart.map(of));
    const rows = await postgres.withoutSlowRetries.query<{
      did: Did;
      last: number;
      places: string;
      is_elsewhere: boolean;
    }>(
      STORE_ENVELOPE_BATCH_SQL,
      own,
      listOf(people),
      box('count'),
      box('bytes'),
      box('quiet'),
      box('lasting'),
      mostThere,
      most.count,
      most.bytes,
      JSON.stringify(Object.fromEntries(people.map((did) => [did, boxes.get(did)!.count]))),
      texts.all(),
      column(({ recipient }) => recipient),
      column(({ place }) => place),
      column(({ filing }) => filing.item.key),
      column(({ filing }) => filing.sender),
      column(({ filing }) => filing.item.acceptedAt),
      column(({ filing }) => filing.item.expiresAt),
      column(({ filing }) => filing.size),
      column(({ filing }) => Number(filing.quiet)),
      column(({ id }) => id),
      column(({ text }) => text.from),
      column(({ text }) => text.length),
      column(({ wake }) => wake.from),
      column(({ wake }) => wake.length),
      textsApart.all(),
      columnApart(({ id }) => id),
      columnApart(({ filing }) => filing.sender),
      columnApart(({ filing }) => filing.size),
      columnApart(({ filing }) => filing.item.expiresAt),
      columnApart(({ text }) => text.from),
      columnApart(({ text }) => text.length),
      column(({ filing, recipient }) => fingerprintOf(filing.item, recipient)),
      column(({ filing }) => filing.cameAt),
      column(({ filing }) => filing.source),
      column(({ recipient }) => recipient),
    );
    const filed = new Map(rows.map((row) => [row.did, row]));
    let at = 0;
    const results = batch.map(({ size, sender, recipients }) => {
      const ours: [Did, Filed][] = [];
      for (const recipient of recipients) {
        const { place } = mail[at++]!;
        const box = filed.get(recipient);
        if (!box) continue;
        const n = box.last - boxes.get(recipient)!.count + place;
        const where = sockets().isOnline(recipient) ? 'here' : box.is_elsewhere ? 'elsewhere' : 'away';
        ours.push([recipient, { stored: true, dropped: 0, place: where, n }]);
      }
      if (ours.length) allowances.use(sender, size + ours.length * EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT, true);
      return ours;
    });
    return { results, news: new Map(rows.map(({ did, last, places }) => [did, { n: last, places }])) };
  }

  /** Tells each gateway for which of the people who are connected there new envelopes were stored. */
  function tellOthers(news: Outcome['news']) {
    const perGateway = new Map<string, (string | number)[]>();
    for (const [did, { n, places, isToRead }] of news) {
      if (isToRead) onNews(did, n);
      for (const name of places.split(' ')) {
        if (!name || name === own) continue;
        const text = perGateway.get(name);
        if (text) text.push(did, n);
        else perGateway.set(name, [did, n]);
      }
    }
    for (const [gateway, text] of perGateway) siblings.tell('mail', text.join(' '), gateway);
  }

  /**
   * True if small envelopes have arrived since the last batch of large ones. Only then is a pause after the next batch of large ones
   * useful.
   */
  let hasOthers = false;
  /**
   * If storing a batch of large envelopes was slow and small ones have arrived, pauses for as long as it took, but at most a second. The
   * database writes everything to one disk, and small envelopes have the disk to themselves during the pause.
   */
  function pauseAfterSlowBatch(ms: number) {
    const isNeeded = hasOthers && ms > PAUSE_IF_STORING_LARGE_ENVELOPES_EXCEEDED_MS;
    hasOthers = false;
    return isNeeded
      ? new Promise((resolve) => setTimeout(resolve, Math.min(ms, MAX_PAUSE_AFTER_STORING_LARGE_ENVELOPES_MS)))
      : undefined;
  }
  const small = createBatchQueue(createEnvelopeQueue(), STOP_FILLING_ENVELOPE_BATCH_AT_RECIPIENTS, fileQuick);
  const large = createBatchQueue(
    createEnvelopeQueue(),
    STOP_FILLING_ENVELOPE_BATCH_AT_RECIPIENTS,
    fileQuick,
    pauseAfterSlowBatch,
  );
  /**
   * For each person, the queue in which envelopes for them are waiting at the moment. Until all of these are stored, further envelopes for
   * this person join the same queue. Otherwise a small envelope could overtake an earlier large one.
   */
  const places = new Map<Did, { queue: typeof small; envelopes: number }>();
  let underWay = 0;

  return async (filing: Filing): Promise<Results> => {
    const { size, recipients } = filing;
    const isMuch =
      underWay > STOP_FILLING_ENVELOPE_BATCH_AT_RECIPIENTS &&
      recipients.length > MAX_RECIPIENTS_PER_FAST_QUEUE_ENVELOPE_WHILE_BUSY;
    const usual = size >= MIN_ENVELOPE_BYTES_FOR_SLOW_QUEUE || isMuch ? large : small;
    hasOthers ||= usual === small;
    underWay += recipients.length;
    const parts = new Map<typeof small, Did[]>();
    for (const did of recipients) {
      const place = places.get(did) ?? { queue: usual, envelopes: 0 };
      places.set(did, place);
      place.envelopes++;
      const part = parts.get(place.queue);
      if (part) part.push(did);
      else parts.set(place.queue, [did]);
    }
    try {
      const filed = await Promise.all([...parts].map(([queue, dids]) => queue({ ...filing, recipients: dids })));
      return filed.flat();
    } finally {
      underWay -= recipients.length;
      for (const did of recipients) if (!--places.get(did)!.envelopes) places.delete(did);
    }
  };
}
