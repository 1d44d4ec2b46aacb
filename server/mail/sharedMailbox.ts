/**
 * What waits for people whom several gateways serve. Each gateway files what came in the last milliseconds in one transaction, which first
 * locks the rows of its recipients. So letters are numbered in the order in which they can be read, their room is counted in one
 * place, and nobody who logs in at that moment is passed over.
 */
import type { Did } from '../../src/foundation/records';
import type { Allowances } from '../allowances';
import type { Chores } from '../chores';
import { fingerprint } from '../credentials';
import type { Disk } from '../disk';
import type { Settings } from '../settings';
import type { Siblings } from '../siblings';
import type { Sockets } from '../sockets';
import type { Postgres } from '../store/postgres/postgresStore';
import type { Query } from '../store/store';
import { deliveryId, type Filed, type Letter, type Mailbox, type Wake } from './mailbox';
import { type Box, createMailboxRoom, FILE_PIECE_BYTES, type MailFacts } from './mailboxRoom';

/**
 * One call of file that waits for its transaction. Its results come back in the order of its
 * recipients, and a single resolve settles them all.
 */
type Filing = {
  letter: Letter;
  sender: Did;
  recipients: Did[];
  quiet: boolean;
  resolve(results: [Did, Filed][]): void;
  reject(error: unknown): void;
};
/**
 * A row of people as lock reads it. The last number ever given to this person is in last, places
 * holds a blank and a name for each gateway, and running lists all gateways in the database.
 */
type Person = Box & { did: Did; last: number; places: string; running: string };
/** A letter in the mailbox of one person, before it is written. */
type Entry = {
  filing: Filing;
  recipient: Did;
  id: string;
  n: number;
  size: number;
  /**
   * Counted in the box of the recipient as 0 or 1, as quiet is, so whoever removes the letter has
   * to take the same amount off again.
   */
  strange: boolean;
  wakes: boolean;
};
/**
 * One call of after: it wants what is numbered higher than after. Its take gets one page, not
 * everything that waits.
 */
type Reading = { did: Did; after: number; take: Parameters<Mailbox['after']>[2] };
type PageRow = {
  reader: number;
  last: number;
  /**
   * Null in the one row that a reader without new mail gets from the outer join; the row still
   * brings last.
   */
  n: number | null;
  key: string;
  acceptedAt: number;
  expiresAt: number;
  size: number;
  wake: string | null;
  envelope: string;
};

const DAY_MS = 86_400_000;
/** Letters that are filed at once: more would let the others wait. */
const MOST_AT_ONCE = 2_000;
/**
 * A page with this many rows counts as full, so its reader is told that there may be more.
 */
const PAGE = 200;
/**
 * A letter belongs to the page if those before it make less than this. With sizes of 600,000,
 * 600,000 and 10, the sums before them are 0, 600,000 and 1,200,000, so the first two come. One
 * huge letter at the front therefore still gets through.
 */
const PAGE_BYTES = 1_000_000;
const READERS_AT_ONCE = 500;
/** What is saved may come once more after a crash, so it can wait for others. */
const SETTLE_PAUSE_MS = 50;
/**
 * Charged to the sender for each recipient on top of the envelope. The statement in settleSoon
 * gives the same amount back, so both have to use this constant.
 */
const ROOM_PER_READER = 200;
/** Whoever has a letter in hand wakes its reader before that, if need be. */
const UNSEEN_MS = 20_000;

/** One list for each column, as PostgreSQL writes them: for texts without quotes and blanks, and for numbers. */
const listOf = (values: readonly (string | number)[]) => `{${values.join(',')}}`;

/** Runs `work` whenever there is something to do, and once at a time. */
function createLoop(work: () => Promise<void>, report: (error: unknown) => void) {
  let isRunning = false;
  // Whoever calls while work is running leaves this mark and returns at once. The running loop
  // then makes another round, so no call is lost.
  let isAsked = false;
  return async () => {
    isAsked = true;
    if (isRunning) return;
    isRunning = true;
    // All that comes in this moment goes together.
    await new Promise(setImmediate);
    while (isAsked) {
      // Cleared before the work and not after it, otherwise what is asked during the work would be
      // forgotten.
      isAsked = false;
      // A failure is reported and the loop goes on. If it got out, isRunning would stay true and
      // nothing would run again.
      await work().catch(report);
    }
    // Nothing is awaited between the last look at isAsked and this line, so no call can slip in
    // between.
    isRunning = false;
  };
}

export type SharedMailboxDeps = {
  postgres: Postgres;
  siblings: Siblings;
  settings: Settings;
  disk: Disk;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  chores: Chores;
  sockets(): Pick<Sockets, 'isOnline' | 'dids'>;
  now(): number;
  absent(recipient: Did, wake: Wake): Promise<void>;
  report(event: string, error: unknown): void;
};

export async function createSharedMailbox(deps: SharedMailboxDeps): Promise<Mailbox> {
  const { postgres, siblings, settings, disk, allowances, chores, sockets, now, absent, report } = deps;
  const { own } = siblings;
  const { transaction } = postgres;
  const [block] = await postgres.query<{ n: number }>("SELECT nextval('letter_blocks') AS n");
  // Envelopes in letters get their ids here, without asking the database for each. The sequence
  // gives every start of a gateway its own block of 2 ** 32 ids: block 3 begins after
  // 12,884,901,888, so its first id is 12,884,901,889.
  let lastShared = block!.n * 2 ** 32;
  // Does nothing until shared.onNews puts the real listener here. It is called through this
  // variable, so a later change counts at once.
  let onNews: (recipient: Did, n: number) => void = () => {};

  // Filing

  const filings: Filing[] = [];
  const fileSoon = createLoop(
    async () => {
      // Taken from the front, so letters keep the order in which they were handed in. What arrives
      // during a transaction goes with the next round.
      while (filings.length) await fileAll(filings.splice(0, MOST_AT_ONCE));
    },
    (error) => report('mail could not be filed', error),
  );

  // Files a batch in one transaction and does the rest after it: other gateways hear of it,
  // senders are charged and callers get their answers. If the transaction fails, each filing gets
  // one of its own, so that one bad letter does not take the others with it.
  async function fileAll(batch: Filing[]) {
    // Counts how often the transaction runs its work. From the second run on, decide has to expect
    // that the first one was saved after all.
    let tries = 0;
    try {
      const { people, ...draft } = await transaction((query) => fileIn(query, batch, ++tries > 1));
      // After the commit, because a gateway that looks earlier would not find the rows yet.
      tellOthers(draft, people);
      // An envelope of 1,000 characters to one person costs 1,200. To three people it costs 200
      // for each here and 1,000 once in the next loop, 1,600 together.
      for (const { filing, size } of draft.entries)
        allowances.use(filing.sender, (filing.recipients.length > 1 ? 0 : size) + ROOM_PER_READER);
      for (const { letter, sender } of draft.shared) allowances.use(sender, letter.envelope.length);
      batch.forEach((filing, i) => void filing.resolve(draft.results[i]!));
    } catch (error) {
      // One of them may be what the database cannot take.
      if (batch.length === 1) batch[0]!.reject(error);
      else for (const filing of batch) await fileAll([filing]);
    }
  }

  async function fileIn(query: Query, batch: Filing[], isAgain: boolean) {
    // Without duplicates, because lock compares the number of rows with the length of this list.
    // Sorted, so that two gateways with the same recipients lock them in the same order and do not
    // wait for each other forever.
    const dids = [...new Set(batch.flatMap(({ recipients }) => recipients))].sort();
    // The locks come before all other questions. From here on no other filing can change the
    // numbers, boxes or mail of these people until this transaction ends.
    const people = new Map((await lock(query, dids)).map((person) => [person.did, person]));
    // The list at i and j belongs to recipient j of filing i, and decide relies on that.
    const ids = batch.map(({ letter, recipients }) =>
      recipients.map((recipient) => fingerprint(deliveryId(letter, recipient))),
    );
    const known = new Map(
      (
        await query<{ id: string; at: number }>(
          'SELECT id, at FROM accepted WHERE id = ANY (CAST(? AS text[]))',
          listOf(ids.flat()),
        )
      ).map(({ id, at }) => [id, at]),
    );
    // Made anew for each run of the transaction, so no answer from before the locks is used.
    const facts = createFacts(query);
    // Each round decides with what is known and notes what was asked. Perhaps the first asks for
    // the mail of a full box and the second whether the sender is a friend. Since every question
    // is answered once and kept, the rounds come to an end.
    for (;;) {
      const draft = decide(batch, ids, people, known, facts, isAgain);
      // The rules asked for something that nobody had looked up yet.
      if (await facts.lookUp()) continue;
      // Just the last draft is written. Earlier ones rested on guessed answers and are dropped
      // with all their numbers and counts.
      return { ...draft, people, shared: await write(query, draft, people) };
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
    // Fewer rows than people means that some have no row yet, and a row that does not exist cannot
    // be locked.
    if (people.length === dids.length) return people;
    // Another gateway may add the same person at this moment. Then this insert leaves its row
    // alone, and the second look locks it.
    await query(
      'INSERT INTO people (did) SELECT * FROM unnest(CAST(? AS text[])) ON CONFLICT DO NOTHING',
      listOf(dids),
    );
    return look();
  }

  /** What the rules make of a batch, without a word to the database: they may run again. */
  function decide(
    batch: Filing[],
    ids: string[][],
    people: Map<Did, Person>,
    known: Map<string, number>,
    facts: ReturnType<typeof createFacts>,
    isAgain: boolean,
  ) {
    // By the fingerprint of the delivery, so that a repeat within the same batch is noticed before
    // the database knows the first one.
    const entries = new Map<string, Entry>();
    // Numbers that had to make room, whether they lie in the database or were given in this very
    // batch.
    const removed = new Map<Did, Set<number>>();
    const last = new Map<Did, number>();
    const found = new Set<Did>();
    const isLeft = (did: Did) => (row: { letter: number }) => !removed.get(did)?.has(row.letter);
    // Letters of this batch in the form of rows, so that the rules can also drop what is not
    // written yet.
    const waiting = (did: Did, fits: (entry: Entry) => boolean) =>
      [...entries.values()]
        .filter((entry) => entry.recipient === did && fits(entry))
        .map(({ n, size }) => ({ letter: n, size }));
    const room = createMailboxRoom({
      settings,
      now,
      facts: {
        ...facts,
        // A copy, because the counts below are changed in place. If decide runs twice on a box
        // with count 5, each run has to arrive at 6; on the row itself the second would arrive at
        // 7.
        box: (did) => ({ ...people.get(did)! }),
        // The cheap signs come first: whoever has a place or a socket needs no question to the
        // database.
        isKnown: (did) => people.get(did)!.places !== '' || sockets().isOnline(did) || facts.isKnown(did),
        expired: (did, at) => facts.expired(did, at).filter(isLeft(did)),
        // Large ones come first, and within both groups the oldest, since the lists are in the
        // order of their numbers and sort keeps equal ones as they are.
        quiet: (did) =>
          [...facts.quiet(did), ...waiting(did, ({ filing }) => filing.quiet)]
            .filter(isLeft(did))
            .sort((a, b) => Number(b.size > FILE_PIECE_BYTES) - Number(a.size > FILE_PIECE_BYTES)),
        // Newest first: with 4 and 7 in the database and 8 and 9 from this batch, the order is 9,
        // 8, 7, 4.
        strange: (did) =>
          [...waiting(did, ({ strange }) => strange).reverse(), ...facts.strange(did)].filter(isLeft(did)),
      },
      // Notes the numbers for write and takes the letters off the counts of the box, so that the
      // next hasRoom sees the freed room.
      remove(did, letters) {
        if (!letters.length) return;
        const gone = removed.get(did) ?? new Set();
        removed.set(did, gone);
        for (const letter of letters) {
          gone.add(letter);
          const row = facts.rowOf(did, letter) ?? rowOf(did, letter);
          if (row) room.forget(did, row);
        }
      },
    });
    function rowOf(did: Did, letter: number) {
      for (const { recipient, n, size, strange, filing } of entries.values())
        if (recipient === did && n === letter) return { size, quiet: Number(filing.quiet), strange: Number(strange) };
      return undefined;
    }

    // Letter after letter, in order: each one sees the boxes, numbers and removals that those
    // before it left behind.
    const results = batch.map((filing, i) => {
      const { letter, sender, recipients, quiet } = filing;
      const size = letter.envelope.length;
      return recipients.map((recipient, j): [Did, Filed] => {
        const id = ids[i]![j]!;
        // The time of the first acceptance, from the database or from an earlier letter of this
        // batch. Undefined means that the delivery is new.
        const takenAt = known.get(id) ?? entries.get(id)?.filing.letter.acceptedAt;
        const place = placeOf(people.get(recipient)!);
        const isThere = place !== 'away';
        // Filed just before the connection to the database was lost, it is no repeat.
        if (isAgain && takenAt === letter.acceptedAt && !entries.has(id)) {
          // Its number is not looked up, so it is reported as 0 and the place is not 'here', even
          // for someone with a socket on this gateway. Through found, tellOthers lets the reader
          // look up to the last number instead.
          found.add(recipient);
          return [recipient, { stored: true, dropped: 0, place: isThere ? 'elsewhere' : 'away', n: 0 }];
        }
        if (takenAt !== undefined) return [recipient, { takenAt }];
        const refused: Filed = { stored: false, dropped: 0, place, n: 0 };
        if (!disk.hasRoomFor(isThere ? 'live' : 'mail') || !allowances.hasRoom(sender, size, isThere))
          return [recipient, refused];
        // Only a full box makes room. What it freed may still be too little, so the next line asks
        // again; the letters dropped by then stay dropped and are reported.
        const dropped = room.hasRoom(recipient, size) ? 0 : room.makeRoom(sender, recipient, size, quiet);
        if (!room.hasRoom(recipient, size)) return [recipient, { ...refused, dropped }];
        const box = room.boxOf(recipient);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        const strange = !quiet && room.isStrange(sender, recipient, size);
        box.strange += Number(strange);
        // With 41 as the last number in the database, two letters of one batch get 42 and 43. If
        // 42 is dropped again, its number stays used and the row of the person still moves on to
        // 43.
        const n = (last.get(recipient) ?? people.get(recipient)!.last) + 1;
        last.set(recipient, n);
        // The wake is kept for people who are connected somewhere, in case they do not take the
        // letter. For the others the caller learns 'away' from the result.
        entries.set(id, { filing, recipient, id, n, size, strange, wakes: isThere && letter.wake !== undefined });
        return [recipient, { stored: true, dropped, place, n }];
      });
    });
    return { results, entries: [...entries.values()], found, removed, last, boxOf: room.boxOf };
  }

  function placeOf({ did, places, running }: Person): 'here' | 'elsewhere' | 'away' {
    if (sockets().isOnline(did)) return 'here';
    // Gateway a finds ' a b' in places: a is itself and has no socket, so just b counts, and only
    // if it is still running. The leading blank yields an empty name, which is skipped.
    return places.split(' ').some((name) => name && name !== own && running.includes(name)) ? 'elsewhere' : 'away';
  }

  async function write(query: Query, draft: ReturnType<typeof decide>, people: Map<Did, Person>) {
    const { removed, last, boxOf } = draft;
    // A letter that was filed and dropped in one batch gets no row in mail. Its id still goes into
    // accepted below, so a repeat of it is recognised.
    const entries = draft.entries.filter(({ recipient, n }) => !removed.get(recipient)?.has(n));
    if (removed.size) {
      const rows = [...removed].flatMap(([did, letters]) => [...letters].map((n) => [did, n] as const));
      await query(
        `DELETE FROM mail USING unnest(CAST(? AS text[]), CAST(? AS bigint[])) AS gone (did, n)
         WHERE mail.recipient = gone.did AND mail.n = gone.n`,
        listOf(rows.map(([did]) => did)),
        listOf(rows.map(([, n]) => n)),
      );
    }
    // Everyone whose box or last number is different now. If all letters were refused or repeats,
    // nothing needs to be written.
    const changed = [...new Set([...last.keys(), ...removed.keys()])];
    if (!changed.length) return [];
    /** An envelope for several people lies beside their mail. */
    const shared = new Map<Filing, number>();
    // Goes by the entries that are left, so a letter that no recipient took leaves no envelope
    // behind.
    for (const { filing } of entries)
      if (filing.recipients.length > 1 && !shared.has(filing)) shared.set(filing, ++lastShared);
    if (shared.size)
      await query(
        'INSERT INTO letters SELECT * FROM json_to_recordset(?) AS one (id BIGINT, sender TEXT, size INTEGER, x BIGINT, e TEXT)',
        JSON.stringify(
          [...shared].map(([{ letter, sender }, id]) => ({
            id,
            sender,
            size: letter.envelope.length,
            x: letter.expiresAt,
            e: letter.envelope,
          })),
        ),
      );
    const boxes = changed.map(boxOf);
    // Mail, accepted ids and boxes go in one statement. The boxes are written as absolute values
    // and not as differences, which is right only because the rows have been locked since they
    // were read.
    await query(
      `WITH filed AS (
         INSERT INTO mail SELECT * FROM json_to_recordset(?) AS one (
           r TEXT, n BIGINT, k TEXT, f TEXT, a BIGINT, x BIGINT, s INTEGER, q SMALLINT, u SMALLINT, w TEXT, l BIGINT, e TEXT)
       ), known AS (
         INSERT INTO accepted SELECT * FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]))
       )
       UPDATE people SET last = box.last, count = box.count, bytes = box.bytes, quiet = box.quiet, strange = box.strange
       FROM unnest(CAST(? AS text[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS bigint[]), CAST(? AS int[]), CAST(? AS int[]))
         AS box (did, last, count, bytes, quiet, strange)
       WHERE people.did = box.did`,
      JSON.stringify(
        entries.map(({ filing: { letter, sender, quiet }, recipient, n, size, strange, wakes, filing }) => ({
          r: recipient,
          n,
          k: letter.key,
          f: sender,
          a: letter.acceptedAt,
          x: letter.expiresAt,
          s: size,
          q: Number(quiet),
          u: Number(strange),
          w: wakes ? JSON.stringify(letter.wake) : undefined,
          l: shared.get(filing),
          e: shared.has(filing) ? undefined : letter.envelope,
        })),
      ),
      listOf(draft.entries.map(({ id }) => id)),
      listOf(draft.entries.map(({ filing }) => filing.letter.acceptedAt)),
      listOf(changed),
      listOf(changed.map((did) => last.get(did) ?? people.get(did)!.last)),
      listOf(boxes.map(({ count }) => count)),
      listOf(boxes.map(({ bytes }) => bytes)),
      listOf(boxes.map(({ quiet }) => quiet)),
      listOf(boxes.map(({ strange }) => strange)),
    );
    return [...shared.keys()];
  }

  /** Each gateway hears who has mail there, and up to which number. */
  function tellOthers({ last, found }: Pick<ReturnType<typeof decide>, 'last' | 'found'>, people: Map<Did, Person>) {
    const words = new Map<string, (string | number)[]>();
    // For letters of an earlier run the number is unknown, so the last one of the person stands
    // in. A number given in this batch replaces it in the next line.
    const news = new Map([...found].map((did) => [did, people.get(did)!.last]));
    for (const [did, n] of last) news.set(did, n);
    for (const [did, n] of news) {
      // New letters on this gateway are known to the caller by their number. Those in found came
      // back with 0, so their readers have to be told here.
      if (found.has(did)) onNews(did, n);
      for (const name of people.get(did)!.places.split(' ')) {
        if (!name || name === own) continue;
        const text = words.get(name);
        if (text) text.push(did, n);
        else words.set(name, [did, n]);
      }
    }
    // One message for each gateway, with a person and a number by turns, as the listener for
    // 'mail' below takes it apart.
    for (const [gateway, text] of words) siblings.tell('mail', text.join(' '), gateway);
  }

  /** What the rules ask for, looked up together. Until then the answer is no, and what follows from it does not count. */
  function createFacts(query: Query) {
    type Row = { letter: number; size: number; quiet: number; strange: number };
    // In these three maps a missing key was never asked, a key with undefined waits for lookUp,
    // and anything else is the answer.
    const boxes = new Map<Did, Row[] | undefined>();
    const friends = new Map<string, boolean | undefined>();
    const known = new Map<Did, boolean | undefined>();
    const ask = <K, V>(answers: Map<K, V | undefined>, key: K, otherwise: V): V => {
      const answer = answers.get(key);
      if (answer === undefined) answers.set(key, undefined);
      return answer ?? otherwise;
    };
    const unanswered = <K, V>(answers: Map<K, V | undefined>) =>
      [...answers].flatMap(([key, answer]) => (answer === undefined ? [key] : []));
    const mail = (did: Did) => ask(boxes, did, []);
    // When each row expires. It is filled together with boxes, so every row that mail returns has
    // its time here.
    const isExpired = new Map<Row, number>();

    const facts: Omit<MailFacts, 'box'> & {
      lookUp(): Promise<boolean>;
      rowOf(did: Did, letter: number): Row | undefined;
    } = {
      expired: (did, at) => mail(did).filter((row) => isExpired.get(row)! <= at),
      quiet: (did) => mail(did).filter(({ quiet }) => quiet),
      strange: (did) =>
        mail(did)
          .filter(({ strange }) => strange)
          .reverse(),
      // The key is the same text that the query in lookUp puts together from viewer and did. The
      // order matters: the sender has to be the viewer.
      isFriend: (sender, recipient) => ask(friends, `${sender} ${recipient}`, false),
      isKnown: (did) => ask(known, did, false),
      rowOf: (did, letter) => boxes.get(did)?.find((row) => row.letter === letter),
      async lookUp() {
        const [full, pairs, strangers] = [unanswered(boxes), unanswered(friends), unanswered(known)];
        if (full.length) {
          const rows = await query<Row & { recipient: Did; expires_at: number }>(
            `SELECT recipient, n AS letter, size, quiet, strange, expires_at FROM mail
             WHERE recipient = ANY (CAST(? AS text[])) ORDER BY recipient, n`,
            listOf(full),
          );
          // People without mail get no rows and need an answer, too. Without the empty list they
          // would be asked for again and fileIn would not end; the two false values below serve
          // the same purpose.
          for (const did of full) boxes.set(did, []);
          for (const row of rows) {
            boxes.get(row.recipient)!.push(row);
            isExpired.set(row, row.expires_at);
          }
        }
        if (pairs.length) {
          const rows = await query<{ pair: string }>(
            `SELECT viewer || ' ' || did AS pair FROM unnest(CAST(? AS text[]), CAST(? AS text[])) AS pair (sender, recipient)
             JOIN visible ON did = recipient AND viewer = sender`,
            listOf(pairs.map((pair) => pair.split(' ')[0]!)),
            listOf(pairs.map((pair) => pair.split(' ')[1]!)),
          );
          for (const pair of pairs) friends.set(pair, false);
          for (const { pair } of rows) friends.set(pair, true);
        }
        if (strangers.length) {
          const rows = await query<{ did: Did }>(
            'SELECT did FROM bundles WHERE did = ANY (CAST(? AS text[]))',
            listOf(strangers),
          );
          for (const did of strangers) known.set(did, false);
          for (const { did } of rows) known.set(did, true);
        }
        // True if anything was looked up, and then the draft made before it is out of date.
        return full.length + pairs.length + strangers.length > 0;
      },
    };
    return facts;
  }

  // Where people are

  /** Those of whom the database knows that they are here, and those of whom that may have changed. */
  const placed = new Set<Did>();
  let moving = new Set<Did>();
  const placeSoon = createLoop(
    async () => {
      const dids = [...moving].sort();
      // Replaced before anything is awaited, so whoever moves from now on belongs to the next
      // round.
      moving = new Set();
      // What counts is the state at this moment, not the one that caused the call. Someone who
      // came and left again in the meantime is in neither list.
      const come = dids.filter((did) => sockets().isOnline(did) && !placed.has(did));
      const gone = dids.filter((did) => !sockets().isOnline(did) && placed.has(did));
      // Puts this gateway in front and keeps just the others that still run. If b writes to ' a c'
      // and c is no longer among the gateways, the result is ' b a'.
      if (come.length)
        await transaction(
          (query) =>
            query(
              `INSERT INTO people (did, places) SELECT did, ? FROM unnest(CAST(? AS text[])) AS did ORDER BY did
               ON CONFLICT (did) DO UPDATE SET places = excluded.places || (
                 SELECT coalesce(string_agg(' ' || name, ''), '') FROM gateways
                 WHERE name <> ? AND strpos(people.places, name) > 0)`,
              ` ${own}`,
              listOf(come),
              own,
            ),
          { lazy: true },
        );
      // Only after the commit, because reading waits for it. A letter filed before is found by the
      // reading, and one filed later is announced here because places names this gateway. Reading
      // earlier would leave a gap between the two.
      for (const did of come) placed.add(did);
      if (gone.length)
        await transaction(
          async (query) => {
            // An update alone gives no order for its locks, so they are taken beforehand in the
            // sorted order that filing uses, too.
            await lock(query, gone);
            await query(
              `UPDATE people SET places = replace(places, ?, '') WHERE did = ANY (CAST(? AS text[]))`,
              ` ${own}`,
              listOf(gone),
            );
          },
          { lazy: true },
        );
      for (const did of gone) placed.delete(did);
      // Readings wait in after until their person is placed, and this starts them.
      if (readings.length) void readSoon();
    },
    (error) => report('the database could not hear who is here', error),
  );
  const move = (did: Did) => {
    moving.add(did);
    void placeSoon();
  };

  // Reading

  let readings: Reading[] = [];
  // The query under way. settleSoon waits for it before it forgets which letters were settled.
  let reading: Promise<void> | undefined;
  const readSoon = createLoop(
    async () => {
      for (;;) {
        // Those who are not placed yet stay in the list, and placeSoon asks again once they are.
        const ready = readings.filter(({ did }) => placed.has(did)).slice(0, READERS_AT_ONCE);
        if (!ready.length) return;
        const chosen = new Set(ready);
        readings = readings.filter((one) => !chosen.has(one));
        reading = readAll(ready);
        await reading;
      }
    },
    (error) => report('mail could not be read', error),
  );

  // One query serves all readers. Each keeps its position in the list, counted from 1, so that its
  // rows find the way back to its take even if the same person asks twice.
  async function readAll(all: Reading[]) {
    const rows = await postgres.query<PageRow>(
      `SELECT reader, people.last, page.n, page.key, page.accepted_at AS "acceptedAt", page.expires_at AS "expiresAt", page.size,
         page.wake, coalesce(page.envelope, letters.envelope) AS envelope
       FROM unnest(CAST(? AS text[]), CAST(? AS bigint[])) WITH ORDINALITY AS asked (did, after, reader)
       JOIN people ON people.did = asked.did
       LEFT JOIN LATERAL (
         SELECT * FROM (
           SELECT *, sum(size) OVER (ORDER BY n) - size AS bytes_before FROM (
             SELECT * FROM mail WHERE recipient = asked.did AND n > asked.after ORDER BY n LIMIT ${PAGE}
           ) AS first
         ) AS summed WHERE bytes_before < ${PAGE_BYTES}
       ) AS page ON true
       LEFT JOIN letters ON letters.id = page.letter
       ORDER BY reader, page.n`,
      listOf(all.map(({ did }) => did)),
      listOf(all.map(({ after }) => after)),
    );
    const pages = all.map((): Letter[] => []);
    const found = all.map(() => ({ rows: 0, bytes: 0, last: 0 }));
    for (const { reader, last, n, size, wake, ...letter } of rows) {
      const one = found[reader - 1]!;
      // From the same snapshot as the mail, so a page that is not full leaves out nothing up to
      // this number.
      one.last = last;
      if (n === null) continue;
      // Counted before settled letters are left out. Otherwise a page of 200 rows with 3 settled
      // ones would look like 197 and pass for the last one.
      one.rows++;
      one.bytes += size;
      // Settled but still in the database: without this line the reader would get it a second
      // time.
      if (settling.get(all[reader - 1]!.did)?.has(n)) continue;
      pages[reader - 1]!.push({ ...letter, n, readers: 0, wake: wake ? JSON.parse(wake) : undefined });
    }
    all.forEach(({ take }, i) => {
      const { rows: count, bytes, last } = found[i]!;
      // The number up to which everything has been read, or undefined after a full page, when the
      // reader has to ask again. 37 small letters bring the number, 200 do not.
      take(pages[i]!, count < PAGE && bytes < PAGE_BYTES ? last : undefined);
    });
  }

  // What is done with

  async function clearLetters(which: string, value: string | number) {
    // Removes envelopes to which no mail refers any more and returns them, so that each is given
    // back to its sender once. The condition becomes part of the statement as it stands, so only
    // fixed text belongs there; what varies goes into value.
    const rows = await transaction(
      (query) =>
        query<{ sender: Did; size: number }>(
          `DELETE FROM letters WHERE ${which} AND NOT EXISTS (SELECT 1 FROM mail WHERE mail.letter = letters.id)
           RETURNING sender, size`,
          value,
        ),
      { lazy: true },
    );
    for (const { sender, size } of rows) allowances.use(sender, -size);
  }

  let settled = new Map<Did, Set<number>>();
  /** With those that the database is just being told. */
  const settling = new Map<Did, Set<number>>();
  // Notes the letters twice: settled is the work for the next round, while settling hides them
  // from readers until the database has removed them.
  function settle(recipient: Did, numbers: readonly number[]) {
    if (!numbers.length) return;
    for (const letters of [settled, settling]) {
      const theirs = letters.get(recipient) ?? new Set();
      letters.set(recipient, theirs);
      for (const n of numbers) theirs.add(n);
    }
    void settleSoon();
  }
  const settleSoon = createLoop(
    async () => {
      await new Promise((resolve) => setTimeout(resolve, SETTLE_PAUSE_MS));
      const batch = [...settled].flatMap(([did, letters]) => [...letters].map((n) => [did, n] as const));
      // A fresh map before the transaction, so that what is settled meanwhile waits for the next
      // round.
      settled = new Map();
      if (!batch.length) return;
      // The people are locked first and in order, as when filing; counting the locked rows makes
      // the delete wait for that. Boxes and senders go by the rows that were really deleted, so a
      // letter that is settled twice is subtracted once. The sender gets back size and 200 for a
      // letter of its own, but just 200 for a shared one.
      const rows = await transaction(
        (query) =>
          query<{ sender: Did; bytes: number; letters: number[] }>(
            `WITH locked AS MATERIALIZED (
               SELECT did FROM people WHERE did = ANY (CAST(? AS text[])) ORDER BY did FOR UPDATE
             ), gone AS (
               DELETE FROM mail USING unnest(CAST(? AS text[]), CAST(? AS bigint[])) AS read (did, n), (SELECT count(*) FROM locked) AS held
               WHERE mail.recipient = read.did AND mail.n = read.n
               RETURNING recipient, mail.sender, size, quiet, strange, letter
             ), counted AS (
               UPDATE people SET count = people.count - less.count, bytes = people.bytes - less.bytes,
                 quiet = people.quiet - less.quiet, strange = people.strange - less.strange
               FROM (
                 SELECT recipient, count(*) AS count, sum(size) AS bytes, sum(quiet) AS quiet, sum(strange) AS strange
                 FROM gone GROUP BY recipient
               ) AS less WHERE people.did = less.recipient
             )
             SELECT sender, sum(CASE WHEN letter IS NULL THEN size ELSE 0 END + ${ROOM_PER_READER}) AS bytes, json_agg(letter) FILTER (WHERE letter IS NOT NULL) AS letters
             FROM gone GROUP BY sender`,
            listOf([...new Set(batch.map(([did]) => did))]),
            listOf(batch.map(([did]) => did)),
            listOf(batch.map(([, n]) => n)),
          ),
        { lazy: true },
      );
      // It may still find them.
      await reading?.catch(() => {});
      for (const [did, n] of batch) {
        const theirs = settling.get(did);
        theirs?.delete(n);
        // Only this batch is taken out, because the same person may have settled more in the
        // meantime.
        if (!theirs?.size) settling.delete(did);
      }
      for (const { sender, bytes } of rows) allowances.use(sender, -bytes);
      // Several readers of one envelope may be in the same batch, and it needs to be looked at
      // once.
      const shared = [...new Set(rows.flatMap(({ letters }) => letters ?? []))];
      // Whoever removes the last reader sees that there is no other.
      if (shared.length) await clearLetters('id = ANY (CAST(? AS bigint[]))', listOf(shared));
    },
    (error) => report('read mail could not be removed', error),
  );

  chores.every(60_000, () => clearLetters('expires_at <= ?', now()));
  // Within a day a repeat is answered with takenAt. After that its id is gone and the letter would
  // count as new.
  chores.every(600_000, async () => {
    await postgres.query('DELETE FROM accepted WHERE at <= ?', now() - DAY_MS);
  });
  let swept = { recipient: '', n: 0 };
  // Round and round in small helpings.
  chores.every(500, async () => {
    const rows = await postgres.query<{ recipient: Did; n: number; expires_at: number }>(
      'SELECT recipient, n, expires_at FROM mail WHERE (recipient, n) > (?, ?) ORDER BY recipient, n LIMIT 500',
      swept.recipient,
      swept.n,
    );
    // The next helping begins after the last row of this one. An empty helping means that the end
    // is reached, and the round starts again.
    swept = rows.at(-1) ?? { recipient: '', n: 0 };
    // Expired letters take the same way as read ones, so boxes, allowances and shared envelopes
    // are put right there.
    for (const { recipient, n, expires_at } of rows) if (expires_at <= now()) settle(recipient, [n]);
  });

  // Who has to be woken

  const IS_NOWHERE = `NOT EXISTS (
    SELECT 1 FROM people, gateways WHERE did = mail.recipient AND strpos(places, name) > 0 AND name <> ?)`;
  // Whoever empties the wake may use it. If two gateways try at once, the second finds it null,
  // gets no row and hears false. A gateway without the reader succeeds only if no other running
  // one has them.
  async function claimWake(recipient: Did, n: number): Promise<boolean> {
    const rows = await postgres.query(
      `UPDATE mail SET wake = NULL WHERE recipient = ? AND n = ? AND wake IS NOT NULL AND (? = 1 OR ${IS_NOWHERE}) RETURNING n`,
      recipient,
      n,
      // Who is here and does not take it may be elsewhere, too.
      Number(sockets().isOnline(recipient)),
      own,
    );
    return rows.length > 0;
  }
  // Whoever had these in hand has ended, or their reader left at that moment.
  chores.every(5_000, async () => {
    // Emptied in the same statement that finds them, so each wake is handed out once. Rows that
    // another transaction holds are skipped instead of waited for.
    const rows = await postgres.query<{ recipient: Did; wake: string }>(
      `WITH unseen AS (
         SELECT recipient, n, wake FROM mail WHERE wake IS NOT NULL AND accepted_at <= ? AND ${IS_NOWHERE}
         LIMIT 500 FOR UPDATE SKIP LOCKED
       )
       UPDATE mail SET wake = NULL FROM unseen WHERE mail.recipient = unseen.recipient AND mail.n = unseen.n
       RETURNING unseen.recipient, unseen.wake`,
      now() - UNSEEN_MS,
      '',
    );
    await Promise.all(rows.map(({ recipient, wake }) => absent(recipient, JSON.parse(wake))));
  });

  // Others

  siblings.hear('mail', (text) => {
    const words = text.split(' ');
    for (let i = 0; i < words.length; i += 2) onNews(words[i]!, Number(words[i + 1]));
  });
  // Which numbers were missed is unknown, so infinity stands for a number above all others and
  // every reader here looks again.
  const lookAnew = () => {
    for (const did of sockets().dids()) onNews(did, Number.POSITIVE_INFINITY);
  };
  siblings.onGone(lookAnew);
  siblings.onGap(() => {
    // A crash of the database may have lost where they are.
    placed.clear();
    // With placed empty, everyone who is online counts as having come and is written to the
    // database anew.
    for (const did of sockets().dids()) move(did);
    lookAnew();
  });

  return {
    // The number stays 0, since each recipient gets one of their own when the letter is filed.
    letter: (key, envelope, keepMs = settings.mailboxDays * DAY_MS, wake) => ({
      n: 0,
      key,
      acceptedAt: now(),
      expiresAt: now() + keepMs,
      envelope,
      readers: 0,
      wake,
    }),
    file: (letter, sender, recipients, quiet) =>
      new Promise((resolve, reject) => {
        // The recipients are copied, so the caller may change its list while the filing waits.
        filings.push({ letter, sender, recipients: [...recipients], quiet, resolve, reject });
        void fileSoon();
      }),
    after(did, after, take) {
      readings.push({ did, after, take });
      if (placed.has(did)) void readSoon();
      else move(did);
    },
    settle: (recipient, deliveries) =>
      settle(
        recipient,
        deliveries.map(([, n]) => n),
      ),
    // Nothing is returned to wait for: then runs if this gateway won the wake, and otherwise
    // nothing happens.
    claimWake(recipient, n, then) {
      claimWake(recipient, n).then(
        (isMine) => isMine && then(),
        (error) => report('nobody could be woken', error),
      );
    },
    shared: {
      onNews(run) {
        onNews = run;
      },
      left: move,
    },
  };
}
