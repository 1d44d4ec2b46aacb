/**
 * What waits for people, and what was delivered but not yet saved by them. New mail is held back until the next commit:
 * a delivery that is settled by then never touches the disk.
 */
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import { sha256 } from './credentials';
import type { Disk } from './disk';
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
type Box = { count: number; bytes: number; quiet: number };
type Held = { letter: Letter; recipient: Did; size: number; quiet: boolean };
type MailRow = { letter: number; size: number; quiet: number };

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
const MOST_REMEMBERED = 1_000_000;
const MOST_BOXES = 50_000;

/**
 * Made from sender, envelope and recipient, so that an envelope sent again after a crash keeps its id even if the
 * gateway has no trace of the first one: the recipient's client recognises it. Half of the DID is more than anybody can find
 * a key for, who would take the place of another member in a letter to both. Joined, not added: of hundreds of thousands that
 * are remembered each would keep its parts in memory.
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
  chores: Chores;
  sockets(): Pick<Sockets, 'isOnline'>;
  now(): number;
};

export function createMailbox({ store, settings, disk, chores, sockets, now }: Deps) {
  const insertLetter = store.write('INSERT INTO letters VALUES (?, ?, ?, ?, ?, ?)');
  const insertMail = store.write('INSERT INTO mail VALUES (?, ?, ?, ?)');
  const insertAccepted = store.write('INSERT INTO accepted VALUES (?, ?)');
  // Lists of numbers as JSON: a statement for each letter would cost more than all the rest of removing it.
  const takeMail = store.take<MailRow>(`
    DELETE FROM mail WHERE recipient = ? AND letter IN (SELECT value FROM json_each(?)) RETURNING letter, size, quiet`);
  const takeLast = store.write('DELETE FROM letters WHERE n IN (SELECT value FROM json_each(?)) AND readers <= 1');
  const countReader = store.write(
    'UPDATE letters SET readers = readers - 1 WHERE n IN (SELECT value FROM json_each(?))',
  );
  const sumBox = store.read<Box>(
    'SELECT count(*) AS count, total(size) AS bytes, total(quiet) AS quiet FROM mail WHERE recipient = ?',
  );
  const nextPage = store.read<Letter>(`
    SELECT n, key, accepted_at AS acceptedAt, expires_at AS expiresAt, envelope, 0 AS readers
    FROM (
      SELECT letter, sum(size) OVER (ORDER BY letter) - size AS bytes_before
      FROM (SELECT letter, size FROM mail WHERE recipient = ? AND letter > ? ORDER BY letter LIMIT ${PAGE})
    ) JOIN letters ON n = letter WHERE bytes_before < ${PAGE_BYTES} ORDER BY letter`);
  const quietMail = store.read<MailRow>(`
    SELECT letter, size, quiet FROM mail WHERE recipient = ? AND quiet = 1 ORDER BY size > ${FILE_PIECE_BYTES} DESC, letter`);
  const isFriend = store.read('SELECT 1 FROM visible WHERE did = ? AND viewer = ?');
  const strangersMail = store.read<MailRow>(`
    SELECT letter, size, quiet FROM mail JOIN letters ON n = letter WHERE recipient = ? AND NOT EXISTS (
      SELECT 1 FROM visible WHERE did = recipient AND viewer = lower(trim(envelope ->> 'sender_did')))
    ORDER BY letter DESC`);

  // Numbers go on after the highest letter, so nothing may still point beyond it. To look for each letter would take many
  // seconds where a month of mail waits.
  store.write('DELETE FROM mail WHERE letter > (SELECT coalesce(max(n), 0) FROM letters)')();
  let lastN = store.read<{ n: number | null }>('SELECT max(n) AS n FROM letters').one()?.n ?? 0;
  const boxes = new Map<Did, Box>();
  const held = new Map<string, Held>();
  const accepted = new Map<string, number>();
  let newlyAccepted: string[] = [];

  function load() {
    boxes.clear();
    held.clear();
    accepted.clear();
    newlyAccepted = [];
    const rows = store.read<{ at: number; delivery_ids: string }>('SELECT * FROM accepted WHERE at > ? ORDER BY rowid');
    for (const { at, delivery_ids } of rows.all(now() - DAY_MS))
      for (const id of delivery_ids.split(' ')) accepted.set(id, at);
  }
  load();

  function writeHeld() {
    for (const { letter, recipient, size, quiet } of held.values()) {
      const { n, key, acceptedAt, expiresAt, readers, envelope } = letter;
      if (readers) insertLetter(n, key, acceptedAt, expiresAt, readers, envelope);
      letter.readers = 0;
      insertMail(recipient, n, size, Number(quiet));
    }
    held.clear();
    if (newlyAccepted.length) insertAccepted(now(), newlyAccepted.join(' '));
    newlyAccepted = [];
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

  function forget(recipient: Did, { size, quiet }: { size: number; quiet: boolean | number }) {
    const box = boxes.get(recipient);
    if (!box) return;
    box.count--;
    box.bytes -= size;
    box.quiet -= Number(quiet);
  }

  function remove(recipient: Did, letters: readonly number[]) {
    const rows = takeMail(recipient, JSON.stringify(letters));
    if (!rows.length) return;
    const removed = JSON.stringify(rows.map((row) => row.letter));
    takeLast(removed);
    countReader(removed);
    for (const row of rows) forget(recipient, row);
  }

  const hasRoom = (box: Box, size: number, share = 1) =>
    box.count + 1 <= settings.mailboxCount * share && box.bytes + size <= settings.mailboxBytes * share;

  /**
   * Receipts, signals and pieces of files must never push out what people wrote to each other, nor a flood from strangers keep
   * out the friends: whom the recipient lets see them. A twentieth of the room is freed at once, so that a flood does not
   * search for every single envelope.
   */
  function makeRoom(sender: Did, recipient: Did, box: Box, size: number, quiet: boolean): number {
    let dropped = 0;
    const drop = (rows: MailRow[]) => {
      for (const row of rows) {
        if (hasRoom(box, size, 0.95)) return;
        remove(recipient, [row.letter]);
        dropped++;
      }
    };
    writeHeld();
    if (box.quiet) drop(quietMail.all(recipient));
    if (!quiet && !hasRoom(box, size) && isFriend.one(recipient, sender)) drop(strangersMail.all(recipient));
    return dropped;
  }

  /** When somebody writes to them. */
  function countAgain() {
    writeHeld();
    boxes.clear();
  }

  const oldest = (table: string) => `SELECT rowid FROM ${table} ORDER BY rowid LIMIT 1000`;
  const forgetLetters = store.write(`DELETE FROM letters WHERE n IN (${oldest('letters')}) AND expires_at <= ?`);
  const forgetAccepted = store.write(`DELETE FROM accepted WHERE rowid IN (${oldest('accepted')}) AND at <= ?`);
  const forgetMail = store.write('DELETE FROM mail WHERE letter < (SELECT min(n) FROM letters)');
  // In small helpings, since everybody waits meanwhile.
  chores.every(10_000, () => {
    forgetLetters(now());
    let forgotten = now() - DAY_MS;
    for (const [id, at] of accepted) {
      if (at > forgotten && accepted.size <= MOST_REMEMBERED) break;
      accepted.delete(id);
      forgotten = Math.max(forgotten, at);
    }
    forgetAccepted(forgotten);
    if (boxes.size > MOST_BOXES) countAgain();
  });
  chores.every(3_600_000, () => {
    forgetMail();
    countAgain();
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
      const taken: [id: string, recipient: Did][] = [];
      const filed = Array.from(recipients, (recipient): [Did, Filed] => {
        const id = deliveryId(letter, recipient);
        if (accepted.has(id)) return [recipient, 'repeat'];
        if (!disk.hasRoomFor(sockets().isOnline(recipient) ? 'live' : 'mail'))
          return [recipient, { stored: false, dropped: 0 }];
        const box = boxOf(recipient);
        const dropped = hasRoom(box, size) ? 0 : makeRoom(sender, recipient, box, size, quiet);
        const stored = hasRoom(box, size);
        if (stored) taken.push([id, recipient]);
        return [recipient, { stored, dropped }];
      });
      // Held back all together, since a letter is written with the number of its readers.
      for (const [id, recipient] of taken) {
        const box = boxOf(recipient);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        letter.readers++;
        held.set(id, { letter, recipient, size, quiet });
        accepted.set(id, letter.acceptedAt);
        newlyAccepted.push(id);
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
        forget(recipient, waiting);
      }
      if (written.length) remove(recipient, written);
    },

    /** After a lost commit the disk holds the truth. */
    reload: load,
  };
}
export type Mailbox = ReturnType<typeof createMailbox>;
