/**
 * Stores envelopes by all rules for full mailboxes and for duplicates. This is slow, so it is used only for mailboxes that already have
 * many envelopes, for envelopes that the gateway may already have, and for those that may have to be refused. First the rows of all
 * recipients are locked. Then the same rules apply as on a single gateway.
 */
import type { Did } from '../../../src/foundation/records';
import type { Allowances } from '../../allowances';
import type { Clock } from '../../clock';
import type { Disk } from '../../disk';
import type { Settings } from '../../settings';
import type { Siblings } from '../../siblings';
import type { Sockets } from '../../sockets';
import type { Postgres } from '../../store/postgres/postgresStore';
import type { Query } from '../../store/store';
import { type Filed, fingerprintOf, type MailboxItem, timeWhenSentAgain } from '../mailbox';
import { type Box, createMailboxRoom, maxShareFor, SILENT_ENVELOPE_IS_FILE_PIECE_ABOVE_BYTES } from '../mailboxRoom';
import { createFacts } from './mailFacts';
import {
  EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT,
  type Gone,
  listOf,
  noteRoom,
  SUBTRACT_DELETED_BYTES_FROM_SENDERS_SQL,
} from './statements';

export type Filing = {
  item: MailboxItem;
  /**
   * When the envelope came to the gateway. If the database's answer was lost while the envelope was being stored, the gateway recognises
   * the envelope by this time when it tries again.
   */
  cameAt: number;
  /** The size of the envelope in bytes. */
  size: number;
  sender: Did;
  /** The number that the sender's IP network has in the table `accepted`, see `acceptedRows`. */
  source: number;
  recipients: readonly Did[];
  /** All recipients of the envelope. Only set if the envelope was divided into several, and `recipients` has only some of them. */
  readers?: readonly Did[];
  quiet: boolean;
  /** True if the envelope may already be stored, because the database's answer to the last attempt was lost. */
  isAgain?: boolean;
};
export type Outcome = {
  /** For each envelope of the batch, in the same order, what became of it for each recipient. */
  results: [Did, Filed][][];
  /**
   * For each person with new envelopes, the number of the last one, and the gateways where the person is connected. `isToRead`: the person
   * may be connected here, and has to get the envelopes from the database, because this gateway does not deliver them directly.
   */
  news: Map<Did, { n: number; places: string; isToRead?: boolean }>;
};

export type FilingDeps = {
  postgres: Postgres;
  siblings: Pick<Siblings, 'own' | 'tell'>;
  settings: Settings;
  disk: Disk;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  sockets(): Pick<Sockets, 'isOnline'>;
  clock: Pick<Clock, 'now' | 'earliest' | 'mailTime'>;
  report(event: string, error: unknown): void;
  /**
   * Called when a person who may be connected to this gateway has to get new envelopes from the database. `n` is the number of the last
   * one.
   */
  onNews(recipient: Did, n: number): void;
  /** Called when envelopes were removed from full mailboxes. Their senders get the storage space back. */
  onGone(gone: readonly Gone[]): void;
};

const CLEAR_LIST_OF_MAILBOX_CLEANUP_TIMES_ABOVE = 10_000;

type Person = Box & { did: Did; last: number; places: string; running: string };
/** An envelope for one recipient, before it is written to the database. */
type Entry = {
  filing: Filing;
  acceptedAt: number;
  recipient: Did;
  mark: string;
  n: number;
  size: number;
  strange: boolean;
};

type Deps = FilingDeps & { nextEnvelopeId(): number };

export function createCarefulFiling(deps: Deps) {
  const { postgres, siblings, settings, disk, allowances, sockets, clock, nextEnvelopeId } = deps;
  /**
   * For each full mailbox, when it was last searched for expired envelopes. It is not searched again for a while, because everybody who
   * writes to its owner waits during a search.
   */
  const searches = new Map<Did, number>();

  async function fileIn(query: Query, batch: readonly Filing[], isAgain: boolean) {
    const dids = [...new Set(batch.flatMap(({ recipients }) => recipients))].sort();
    const people = new Map((await lock(query, dids)).map((person) => [person.did, person]));
    const marks = batch.map(
      ({ item, recipients, readers = recipients }) =>
        new Map(readers.map((reader) => [reader, fingerprintOf(item, reader)])),
    );
    const accepted = await query<{ id: string; at: number }>(
      'SELECT id, at FROM accepted WHERE id = ANY (CAST(? AS text[]))',
      listOf(marks.flatMap((one) => [...one.values()])),
    );
    const known = new Map(accepted.map(({ id, at }) => [id, at]));
    const facts = createFacts(query);
    for (;;) {
      const draft = decide(batch, marks, people, known, facts, isAgain);
      // To apply the rules for full mailboxes, more data may be needed from the database. Then it is read now, and the rules are applied
      // again.
      if (await facts.lookUp()) continue;
      await write(query, draft, people);
      return { ...draft, people };
    }
  }

  async function lock(query: Query, dids: Did[]): Promise<Person[]> {
    const look = () =>
      query<Person>(
        `SELECT did, last, places, count, bytes, quiet, strange, (SELECT string_agg(name, ' ') FROM gateways) AS running
         FROM people WHERE did = ANY (CAST(? AS text[])) ORDER BY did FOR UPDATE OF people`,
        listOf(dids),
      );
    const people = await look();
    if (people.length === dids.length) return people;
    await query(
      'INSERT INTO people (did) SELECT * FROM unnest(CAST(? AS text[])) ON CONFLICT DO NOTHING',
      listOf(dids),
    );
    return look();
  }

  /**
   * Decides which envelopes of a batch are stored or refused, and which older ones are removed to make space. This makes no database
   * queries and changes nothing, because it may run several times.
   */
  function decide(
    batch: readonly Filing[],
    marks: Map<Did, string>[],
    people: Map<Did, Person>,
    known: Map<string, number>,
    facts: ReturnType<typeof createFacts>,
    isAgain: boolean,
  ) {
    const entries = new Map<string, Entry>();
    const removed = new Map<Did, Set<number>>();
    const last = new Map<Did, number>();
    const found = new Set<Did>();
    const isLeft = (did: Did) => (row: { letter: number }) => !removed.get(did)?.has(row.letter);
    const waiting = (did: Did, fits: (entry: Entry) => boolean) =>
      [...entries.values()]
        .filter((entry) => entry.recipient === did && fits(entry))
        .map(({ n, size }) => ({ letter: n, size }));
    const room = createMailboxRoom({
      settings,
      clock,
      facts: {
        ...facts,
        box: (did) => ({ ...people.get(did)!, searchedAt: searches.get(did) }),
        isKnown: (did) => people.get(did)!.places !== '' || sockets().isOnline(did) || facts.isKnown(did),
        expired: (did, at) => facts.expired(did, at).filter(isLeft(did)),
        quiet: (did) =>
          [...facts.quiet(did), ...waiting(did, ({ filing }) => filing.quiet)]
            .filter(isLeft(did))
            .sort(
              (a, b) =>
                Number(b.size > SILENT_ENVELOPE_IS_FILE_PIECE_ABOVE_BYTES) -
                Number(a.size > SILENT_ENVELOPE_IS_FILE_PIECE_ABOVE_BYTES),
            ),
        strange: (did) =>
          [...waiting(did, ({ strange }) => strange).reverse(), ...facts.strange(did)].filter(isLeft(did)),
      },
      remove(did, numbers) {
        if (!numbers.length) return;
        const gone = removed.get(did) ?? new Set();
        removed.set(did, gone);
        for (const number of numbers) {
          gone.add(number);
          const row = facts.rowOf(did, number) ?? rowOf(did, number);
          if (row) room.forget(did, row);
        }
      },
    });
    function rowOf(did: Did, number: number) {
      for (const { recipient, n, size, strange, filing } of entries.values())
        if (recipient === did && n === number) return { size, quiet: Number(filing.quiet), strange: Number(strange) };
      return undefined;
    }

    const results = batch.map((filing, i) => {
      const { item, cameAt, size, sender, recipients, quiet } = filing;
      const acceptedAt = [...marks[i]!.values()].reduce(
        (at, mark) => timeWhenSentAgain(at, known.get(mark) ?? at),
        cameAt,
      );
      return recipients.map((recipient): [Did, Filed] => {
        const mark = marks[i]!.get(recipient)!;
        const takenAt = known.get(mark) ?? entries.get(mark)?.acceptedAt;
        const place = placeOf(people.get(recipient)!);
        const isThere = place !== 'away';
        // The last attempt has stored this envelope, and only the database's answer was lost. So the envelope is no duplicate.
        if (isAgain && takenAt === cameAt && !entries.has(mark)) {
          found.add(recipient);
          return [recipient, { stored: true, dropped: 0, place: isThere ? 'elsewhere' : 'away', n: 0 }];
        }
        if (takenAt !== undefined) {
          // The envelope was stored before, perhaps by a gateway that ended before it told the others. So the recipient's gateways are told
          // to read the mailbox again.
          found.add(recipient);
          return [recipient, { takenAt }];
        }
        const refused: Filed = { stored: false, dropped: 0, place, n: 0 };
        if (!disk.hasRoomFor(isThere ? 'live' : 'mail') || !allowances.hasRoom(sender, size, isThere))
          return [recipient, refused];
        const share = maxShareFor(item);
        const dropped = room.hasRoom(recipient, size, share) ? 0 : room.makeRoom(sender, recipient, size, quiet);
        if (!room.hasRoom(recipient, size, share)) return [recipient, { ...refused, dropped, isFull: true }];
        const box = room.boxOf(recipient);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        const strange = !quiet && room.isStrange(sender, recipient, size);
        box.strange += Number(strange);
        const n = (last.get(recipient) ?? people.get(recipient)!.last) + 1;
        last.set(recipient, n);
        entries.set(mark, { filing, acceptedAt, recipient, mark, n, size, strange });
        return [recipient, { stored: true, dropped, place, n }];
      });
    });
    return { results, entries: [...entries.values()], found, removed, last, boxOf: room.boxOf, gone: [] as Gone[] };
  }

  function placeOf({ did, places, running }: Person): 'here' | 'elsewhere' | 'away' {
    if (sockets().isOnline(did)) return 'here';
    return places.split(' ').some((name) => name && name !== siblings.own && running.includes(name))
      ? 'elsewhere'
      : 'away';
  }

  async function write(query: Query, draft: ReturnType<typeof decide>, people: Map<Did, Person>) {
    const { removed, last, boxOf } = draft;
    const entries = draft.entries.filter(({ recipient, n }) => !removed.get(recipient)?.has(n));
    if (removed.size) {
      const rows = [...removed].flatMap(([did, numbers]) => [...numbers].map((n) => [did, n] as const));
      const gone = await query<Gone>(
        `WITH gone AS (
           DELETE FROM mail USING unnest(CAST(? AS text[]), CAST(? AS bigint[])) AS given (did, number)
           WHERE recipient = did AND n = number RETURNING sender, size, letter
         ), ${SUBTRACT_DELETED_BYTES_FROM_SENDERS_SQL}`,
        listOf(rows.map(([did]) => did)),
        listOf(rows.map(([, n]) => n)),
      );
      draft.gone.push(...gone);
    }
    const changed = [...new Set([...last.keys(), ...removed.keys()])];
    if (!changed.length) return;
    /** For each envelope to several people, the number under which it is stored, only once, in the table `letters`. */
    const shared = new Map<Filing, number>();
    for (const { filing } of entries)
      if (filing.recipients.length > 1 && !shared.has(filing)) shared.set(filing, nextEnvelopeId());
    if (shared.size)
      await query(
        `WITH apart AS (
           INSERT INTO letters SELECT * FROM json_to_recordset(?) AS one (id BIGINT, sender TEXT, size INTEGER, x BIGINT, e TEXT)
           RETURNING sender, size
         )
         INSERT INTO text_changes SELECT sender, sum(size) FROM apart GROUP BY sender`,
        JSON.stringify(
          [...shared].map(([{ item, size, sender }, id]) => ({
            id,
            sender,
            size,
            x: item.expiresAt,
            e: item.envelope,
          })),
        ),
      );
    const boxes = changed.map(boxOf);
    await query(
      `WITH filed AS (
         INSERT INTO mail SELECT * FROM json_to_recordset(?) AS one (
           r TEXT, n BIGINT, k TEXT, f TEXT, a BIGINT, x BIGINT, s INTEGER, q SMALLINT, u SMALLINT, w TEXT, l BIGINT, e TEXT)
         RETURNING sender, size, letter
       ), noted AS (${noteRoom('filed')}), known AS (
         INSERT INTO accepted SELECT * FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS int[])) ON CONFLICT DO NOTHING
       )
       UPDATE people SET last = box.last, count = box.count, bytes = box.bytes, quiet = box.quiet, strange = box.strange
       FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS int[]))
         AS box (did, last, count, bytes, quiet, strange)
       WHERE people.did = box.did`,
      JSON.stringify(
        entries.map(({ filing: { item, sender, quiet }, acceptedAt, recipient, n, size, strange, filing }) => ({
          r: recipient,
          n,
          k: item.key,
          f: sender,
          a: acceptedAt,
          x: item.expiresAt,
          s: size,
          q: Number(quiet),
          u: Number(strange),
          w: item.wake && JSON.stringify(item.wake),
          l: shared.get(filing),
          e: shared.has(filing) ? undefined : item.envelope,
        })),
      ),
      listOf(draft.entries.map(({ mark }) => mark)),
      listOf(draft.entries.map(({ filing }) => filing.cameAt)),
      listOf(draft.entries.map(({ filing }) => filing.source)),
      listOf(changed),
      listOf(changed.map((did) => last.get(did) ?? people.get(did)!.last)),
      listOf(boxes.map(({ count }) => count)),
      listOf(boxes.map(({ bytes }) => bytes)),
      listOf(boxes.map(({ quiet }) => quiet)),
      listOf(boxes.map(({ strange }) => strange)),
    );
  }

  return {
    /**
     * Stores a batch of envelopes. `isAgain`: some of them may already be stored, because the database's answer to the last attempt was
     * lost.
     */
    async file(batch: readonly Filing[], isAgain: boolean): Promise<Outcome> {
      let tries = 0;
      const draft = await postgres.withoutSlowRetries.transaction((query) =>
        fileIn(query, batch, isAgain || ++tries > 1),
      );
      const { results, entries, found, last, people, removed } = draft;
      for (const { filing, acceptedAt } of entries) filing.item.acceptedAt = acceptedAt;
      const readers = new Map<Filing, number>();
      for (const { filing, recipient, n } of entries)
        if (!removed.get(recipient)?.has(n)) readers.set(filing, (readers.get(filing) ?? 0) + 1);
      for (const [{ sender, size }, count] of readers)
        allowances.use(sender, size + count * EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT, true);
      deps.onGone(draft.gone);
      if (searches.size > CLEAR_LIST_OF_MAILBOX_CLEANUP_TIMES_ABOVE) searches.clear();
      for (const did of people.keys()) {
        const { searchedAt } = draft.boxOf(did);
        if (searchedAt) searches.set(did, searchedAt);
      }
      const news: Outcome['news'] = new Map();
      for (const did of found)
        news.set(did, { n: people.get(did)!.last, places: people.get(did)!.places, isToRead: true });
      for (const [did, n] of last) news.set(did, { n, places: people.get(did)!.places, isToRead: found.has(did) });
      return { results, news };
    },
  };
}
