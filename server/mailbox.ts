/**
 * What waits for people, and what was delivered but not yet saved by them. New mail is held back until the next commit:
 * a delivery that is settled by then never touches the disk.
 */
import type { Did } from '../src/foundation/records';
import type { Allowances } from './allowances';
import type { Chores } from './chores';
import { fingerprint, sha256 } from './credentials';
import type { Disk } from './disk';
import { createRepeats } from './repeats';
import type { Settings } from './settings';
import type { Sockets } from './sockets';
import type { Store } from './store';

export type Letter = {
  /** The order of acceptance. */
  n: number;
  key: string;
  acceptedAt: number;
  expiresAt: number;
  /** The envelope as JSON text. */
  envelope: string;
  /** While it is held back: who has not saved it yet. */
  readers: number;
};
/** What waits for one person. `strange` counts the words of strangers, see `writeHeld`. */
type Box = {
  count: number;
  bytes: number;
  quiet: number;
  strange: number;
  /** Has been here. Asked for when it matters. */
  isKnown?: boolean;
  /** When it was last searched for expired letters. */
  searchedAt?: number;
};
type Held = { letter: Letter; sender: Did; recipient: Did; size: number; quiet: boolean };
type MailRow = { letter: number; size: number; quiet: number; strange: number };
type Weight = Omit<MailRow, 'letter'>;
type Candidate = Pick<MailRow, 'letter' | 'size'>;

/** A delivery id and the number of its letter. */
export type Delivered = readonly [id: string, n: number];

/** `repeat`: this person has it, or had it within a day. `stored` is false when the mailbox is full. */
export type Filed = 'repeat' | { stored: boolean; dropped: number };

const DAY_MS = 86_400_000;
/** Of mail that waited: each page costs its reader a way there and back, and letters may be large. */
const PAGE = 200;
const PAGE_BYTES = 1_000_000;
/** Above this size a quiet envelope is a piece of a file, worthless without the others. */
const FILE_PIECE_BYTES = 32_768;
/** For somebody who never was here: perhaps a friend who signed up without a network, more often nobody at all. */
const MOST_FOR_UNKNOWN = 200;
const SEARCH_PAUSE_MS = 1_000;
/** What a letter takes for each reader besides itself. */
const ROOM_PER_READER = 200;
const MOST_BOXES = 50_000;

/**
 * Made from sender, envelope and recipient, so that an envelope sent again after a crash keeps its id even if the
 * gateway has no trace of the first one: the recipient's client recognises it. Half of the DID is more than anybody can find
 * a key for, who would take the place of another member in a letter to both. Joined, not added: a sum would keep its parts in
 * memory, and cost more to hash.
 */
export const deliveryId = (letter: { key: string }, recipient: Did) => [letter.key, recipient.slice(-16)].join('');

/** Our own clients' ids are random bytes and need no hash, which would be a tenth of the work. Both forms differ in length. */
export function letterKey(sender: Did, id: unknown, envelope: string): string {
  if (typeof id === 'string' && /^[\w-]{22}$/.test(id)) return [sender.slice(-16), id].join('');
  return sha256(`${sender} ${typeof id === 'string' && id ? id : `#${sha256(envelope).digest('hex')}`}`)
    .digest('base64url')
    .slice(0, 22);
}

type Deps = {
  store: Store;
  settings: Settings;
  disk: Disk;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  chores: Chores;
  sockets(): Pick<Sockets, 'isOnline'>;
  now(): number;
};

export function createMailbox({ store, settings, disk, allowances, chores, sockets, now }: Deps) {
  const insertLetter = store.write('INSERT INTO letters VALUES (?, ?, ?, ?, ?, ?, ?)');
  const insertMail = store.write('INSERT INTO mail VALUES (?, ?, ?, ?, ?, ?)');
  // Lists of numbers as JSON: a statement for each letter would cost more than all the rest of removing it.
  const takeMail = store.take<MailRow>(`
    DELETE FROM mail WHERE recipient = ? AND letter IN (SELECT value FROM json_each(?))
    RETURNING letter, size, quiet, strange`);
  const takeLast = store.take<{ n: number; sender: Did | null }>(
    'DELETE FROM letters WHERE n IN (SELECT value FROM json_each(?)) AND readers <= 1 RETURNING n, sender',
  );
  const countReader = store.take<{ sender: Did | null }>(
    'UPDATE letters SET readers = readers - 1 WHERE n IN (SELECT value FROM json_each(?)) RETURNING sender',
  );
  const sumBox = store.read<Box>(`
    SELECT count(*) AS count, total(size) AS bytes, total(quiet) AS quiet, total(strange) AS strange
    FROM mail WHERE recipient = ?`);
  const nextPage = store.read<Letter>(`
    SELECT n, key, accepted_at AS acceptedAt, expires_at AS expiresAt, envelope, 0 AS readers
    FROM (
      SELECT letter, sum(size) OVER (ORDER BY letter) - size AS bytes_before
      FROM (SELECT letter, size FROM mail WHERE recipient = ? AND letter > ? ORDER BY letter LIMIT ${PAGE})
    ) JOIN letters ON n = letter WHERE bytes_before < ${PAGE_BYTES} ORDER BY letter`);
  const expiredMail = store.read<Candidate>('SELECT letter, size FROM mail WHERE recipient = ? AND expires_at <= ?');
  const quietMail = store.read<Candidate>(`
    SELECT letter, size FROM mail WHERE recipient = ? AND quiet = 1 ORDER BY size > ${FILE_PIECE_BYTES} DESC, letter`);
  const strangeMail = store.read<Candidate>(
    'SELECT letter, size FROM mail WHERE recipient = ? AND strange = 1 ORDER BY letter DESC',
  );
  const isFriend = store.read('SELECT 1 FROM visible WHERE did = ? AND viewer = ?');
  const hasKeys = store.read('SELECT 1 FROM bundles WHERE did = ?');

  let lastN = store.read<{ n: number | null }>('SELECT max(n) AS n FROM letters').one()?.n ?? 0;
  const boxes = new Map<Did, Box>();
  const held = new Map<string, Held>();
  const repeats = createRepeats({ store, chores, now });

  /** Whether a letter comes from a stranger is only asked while many wait: whoever fills a mailbox is found all the same. */
  function writeHeld() {
    for (const { letter, sender, recipient, size, quiet } of held.values()) {
      const { n, key, acceptedAt, expiresAt, readers, envelope } = letter;
      if (readers) {
        insertLetter(n, key, acceptedAt, expiresAt, readers, envelope, sender);
        allowances.use(sender, size + readers * ROOM_PER_READER);
      }
      letter.readers = 0;
      const box = boxOf(recipient);
      const strange = !quiet && !hasRoom(recipient, box, size, 0.05) && !isFriend.one(recipient, sender);
      if (strange) box.strange++;
      insertMail(recipient, n, size, Number(quiet), Number(strange), expiresAt);
    }
    held.clear();
  }
  const holding = store.holdBack(writeHeld);

  function boxOf(recipient: Did): Box {
    let box = boxes.get(recipient);
    if (!box) {
      box = sumBox.one(recipient)!;
      boxes.set(recipient, box);
    }
    return box;
  }

  function forget(recipient: Did, { size, quiet, strange }: Weight) {
    const box = boxes.get(recipient);
    if (!box) return;
    box.count--;
    box.bytes -= size;
    box.quiet -= quiet;
    box.strange -= strange;
  }

  function remove(recipient: Did, letters: readonly number[]) {
    const rows = takeMail(recipient, JSON.stringify(letters));
    if (!rows.length) return;
    const removed = JSON.stringify(rows.map((row) => row.letter));
    const sizes = new Map(rows.map((row) => [row.letter, row.size]));
    const last = takeLast(removed);
    for (const { n, sender } of last) if (sender) allowances.use(sender, -sizes.get(n)! - ROOM_PER_READER);
    if (last.length < rows.length)
      for (const { sender } of countReader(removed)) if (sender) allowances.use(sender, -ROOM_PER_READER);
    for (const row of rows) forget(recipient, row);
  }

  function hasRoom(recipient: Did, box: Box, size: number, share = 1): boolean {
    if (box.count >= MOST_FOR_UNKNOWN)
      box.isKnown ||= sockets().isOnline(recipient) || hasKeys.one(recipient) !== undefined;
    const most = box.isKnown === false ? MOST_FOR_UNKNOWN : settings.mailboxCount;
    return box.count + 1 <= most * share && box.bytes + size <= settings.mailboxBytes * share;
  }

  /** At most once a second: a flood into a full mailbox would otherwise have it searched for every letter. */
  function dropExpired(recipient: Did, box: Box) {
    if (Math.abs(now() - (box.searchedAt ?? 0)) < SEARCH_PAUSE_MS) return;
    box.searchedAt = now();
    const expired = expiredMail.all(recipient, now()).map(({ letter }) => letter);
    if (expired.length) remove(recipient, expired);
  }

  /**
   * Receipts, signals and pieces of files must never push out what people wrote to each other, nor a flood from strangers keep
   * out the friends: whom the recipient lets see them. A twentieth of the room is freed at once, so that a flood does not
   * search for every single envelope.
   */
  function makeRoom(sender: Did, recipient: Did, box: Box, size: number, quiet: boolean): number {
    const mayReplaceStrangers = !quiet && isFriend.one(recipient, sender) !== undefined;
    if (!box.quiet && !mayReplaceStrangers) return 0;
    writeHeld();
    const rest = { ...box };
    const dropped: number[] = [];
    const drop = (rows: Candidate[]) => {
      for (const row of rows) {
        if (hasRoom(recipient, rest, size, 0.95)) return;
        rest.count--;
        rest.bytes -= row.size;
        dropped.push(row.letter);
      }
    };
    if (box.quiet) drop(quietMail.all(recipient));
    if (mayReplaceStrangers && box.strange && !hasRoom(recipient, rest, size)) drop(strangeMail.all(recipient));
    if (dropped.length) remove(recipient, dropped);
    return dropped.length;
  }

  const nextMail = store.read<{ recipient: Did; letter: number; expiresAt: number }>(`
    SELECT recipient, letter, expires_at AS expiresAt FROM mail WHERE (recipient, letter) > (?, ?)
    ORDER BY recipient, letter LIMIT 500`);
  let swept = { recipient: '', letter: 0 };
  // Round and round in small helpings, since everybody waits meanwhile. An index would make every letter a fifth dearer.
  chores.every(500, () => {
    const rows = nextMail.all(swept.recipient, swept.letter);
    swept = rows.at(-1) ?? { recipient: '', letter: 0 };
    for (const { recipient, letter, expiresAt } of rows) if (expiresAt <= now()) remove(recipient, [letter]);
  });
  chores.every(10_000, () => {
    if (boxes.size <= MOST_BOXES) return;
    // They are counted again when somebody writes to them.
    writeHeld();
    boxes.clear();
  });

  return {
    letter: (key: string, envelope: string, keepMs = settings.mailboxDays * DAY_MS): Letter => ({
      n: ++lastN,
      key,
      acceptedAt: now(),
      expiresAt: now() + keepMs,
      envelope,
      readers: 0,
    }),

    file(letter: Letter, sender: Did, recipients: Iterable<Did>, quiet: boolean): [Did, Filed][] {
      const size = letter.envelope.length;
      const taken: [id: string, hash: string, recipient: Did][] = [];
      const filed = Array.from(recipients, (recipient): [Did, Filed] => {
        const id = deliveryId(letter, recipient);
        const hash = fingerprint(id);
        if (repeats.has(hash)) return [recipient, 'repeat'];
        if (!disk.hasRoomFor(sockets().isOnline(recipient) ? 'live' : 'mail') || !allowances.hasRoom(sender, size))
          return [recipient, { stored: false, dropped: 0 }];
        const box = boxOf(recipient);
        if (!hasRoom(recipient, box, size)) dropExpired(recipient, box);
        const dropped = hasRoom(recipient, box, size) ? 0 : makeRoom(sender, recipient, box, size, quiet);
        const stored = hasRoom(recipient, box, size);
        if (stored) taken.push([id, hash, recipient]);
        return [recipient, { stored, dropped }];
      });
      // Held back all together, since a letter is written with the number of its readers.
      for (const [id, hash, recipient] of taken) {
        const box = boxOf(recipient);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        letter.readers++;
        held.set(id, { letter, sender, recipient, size, quiet });
        repeats.add(hash);
      }
      holding.mark();
      return filed;
    },

    /** The next ones in order of acceptance, a page at a time. */
    after(recipient: Did, n: number): Letter[] {
      writeHeld();
      return nextPage.all(recipient, n);
    },

    /** The recipient has them, or they are too old to matter. */
    settle(recipient: Did, deliveries: readonly Delivered[]) {
      const written: number[] = [];
      for (const [id, n] of deliveries) {
        const waiting = held.get(id);
        if (!waiting) {
          written.push(n);
          continue;
        }
        held.delete(id);
        waiting.letter.readers--;
        forget(recipient, { size: waiting.size, quiet: Number(waiting.quiet), strange: 0 });
      }
      if (written.length) remove(recipient, written);
    },

    /** After a lost commit the disk holds the truth. */
    reload() {
      repeats.undo();
      held.clear();
      boxes.clear();
    },
  };
}
export type Mailbox = ReturnType<typeof createMailbox>;
