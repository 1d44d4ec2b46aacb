/**
 * What waits for people, and what was delivered but not yet saved by them. New mail is held back until the next commit:
 * a delivery that is settled by then never touches the disk.
 */
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import { sha256 } from './credentials';
import type { Settings } from './settings';
import type { Store } from './store';

export type Letter = {
  /** The order of acceptance. */
  n: number;
  key: string;
  acceptedAt: number;
  expiresAt: number;
  /** The envelope as JSON text. */
  envelope: string;
};
type Box = { count: number; bytes: number; quiet: number };
type Held = { letter: Letter; recipient: Did; size: number; quiet: boolean };
type MailRow = { letter: number; recipient: Did; size: number; quiet: number };

/** `repeat`: this person has it, or had it within a day. `stored` is false when the mailbox is full. */
export type Filed = 'repeat' | { stored: boolean; dropped: number };

const DAY_MS = 86_400_000;
const PAGE = 20;
/** Above this size a quiet envelope is a piece of a file, worthless without the others. */
const FILE_PIECE_BYTES = 32_768;
const MOST_REMEMBERED = 1_000_000;

/**
 * Made from sender, envelope and recipient, so that an envelope sent again after a crash keeps its id even if the
 * gateway has no trace of the first one: the recipient's client recognises it.
 */
export const deliveryId = (letter: { key: string }, recipient: Did) => letter.key + recipient.slice(-8);

export const letterKey = (sender: Did, id: unknown, envelope: string) =>
  sha256(`${sender} ${typeof id === 'string' && id ? id : `#${sha256(envelope).digest('hex')}`}`)
    .digest('base64url')
    .slice(0, 22);

type Deps = { store: Store; settings: Settings; chores: Chores; now(): number };

export function createMailbox({ store, settings, chores, now }: Deps) {
  // A letter to many may be written while its recipients are still being filed, and again with the rest of them.
  const insertLetter = store.write('INSERT INTO letters VALUES (?, ?, ?, ?, ?) ON CONFLICT (n) DO NOTHING');
  const insertMail = store.write('INSERT INTO mail VALUES (?, ?, ?, ?)');
  const insertAccepted = store.write('INSERT INTO accepted VALUES (?, ?)');
  const deleteMail = store.write('DELETE FROM mail WHERE letter = ? AND recipient = ?');
  const deleteLetter = store.write(
    'DELETE FROM letters WHERE n = ? AND NOT EXISTS (SELECT 1 FROM mail WHERE letter = n)',
  );
  const findMail = store.read<MailRow>('SELECT * FROM mail WHERE letter = ? AND recipient = ?');
  const sumBox = store.read<Box>(
    'SELECT count(*) AS count, total(size) AS bytes, total(quiet) AS quiet FROM mail WHERE recipient = ?',
  );
  const nextPage = store.read<Letter>(`
    SELECT n, key, accepted_at AS acceptedAt, expires_at AS expiresAt, envelope
    FROM mail JOIN letters ON n = letter WHERE recipient = ? AND letter > ? ORDER BY letter LIMIT ${PAGE}`);
  const quietMail = store.read<MailRow>(`
    SELECT * FROM mail WHERE recipient = ? AND quiet = 1 ORDER BY size > ${FILE_PIECE_BYTES} DESC, letter`);

  let lastN: number;
  const boxes = new Map<Did, Box>();
  const held = new Map<string, Held>();
  const accepted = new Map<string, number>();
  let newlyAccepted: string[] = [];

  function load() {
    lastN = store.read<{ n: number | null }>('SELECT max(n) AS n FROM letters').one()?.n ?? 0;
    boxes.clear();
    held.clear();
    accepted.clear();
    newlyAccepted = [];
    const rows = store.read<{ at: number; delivery_id: string }>('SELECT * FROM accepted WHERE at > ? ORDER BY rowid');
    for (const row of rows.all(now() - DAY_MS)) accepted.set(row.delivery_id, row.at);
  }
  load();

  function writeHeld() {
    const written = new Set<Letter>();
    for (const { letter, recipient, size, quiet } of held.values()) {
      if (!written.has(letter))
        insertLetter(letter.n, letter.key, letter.acceptedAt, letter.expiresAt, letter.envelope);
      written.add(letter);
      insertMail(letter.n, recipient, size, Number(quiet));
    }
    held.clear();
    for (const id of newlyAccepted) insertAccepted(now(), id);
    newlyAccepted = [];
  }
  const holding = store.holdBack(writeHeld);

  function boxOf(recipient: Did): Box {
    let box = boxes.get(recipient);
    if (!box) {
      writeHeld();
      box = sumBox.one(recipient)!;
      boxes.set(recipient, box);
    }
    return box;
  }

  function forget(row: { letter: number; recipient: Did; size: number; quiet: boolean | number }) {
    const box = boxes.get(row.recipient);
    if (!box) return;
    box.count--;
    box.bytes -= row.size;
    box.quiet -= Number(row.quiet);
  }

  function remove(row: MailRow) {
    deleteMail(row.letter, row.recipient);
    deleteLetter(row.letter);
    forget(row);
  }

  const hasRoom = (box: Box, size: number, share = 1) =>
    box.count + 1 <= settings.mailboxCount * share && box.bytes + size <= settings.mailboxBytes * share;

  /**
   * Receipts, signals and pieces of files must never push out what people wrote to each other. A twentieth of the
   * room is freed at once, so that a flood does not search for every single envelope.
   */
  function makeRoom(recipient: Did, box: Box, size: number): number {
    let dropped = 0;
    writeHeld();
    for (const row of quietMail.all(recipient)) {
      if (hasRoom(box, size, 0.95)) break;
      remove(row);
      dropped++;
    }
    return dropped;
  }

  const ended = store.read<MailRow>(
    'SELECT mail.* FROM letters JOIN mail ON letter = n WHERE expires_at <= ? LIMIT 500',
  );
  const forgetAccepted = store.write(
    'DELETE FROM accepted WHERE rowid IN (SELECT rowid FROM accepted ORDER BY rowid LIMIT 5000) AND at <= ?',
  );
  // In small helpings, since everybody waits meanwhile.
  chores.every(10_000, () => {
    writeHeld();
    for (const row of ended.all(now())) remove(row);
    for (const [id, at] of accepted) {
      if (at > now() - DAY_MS && accepted.size <= MOST_REMEMBERED) break;
      accepted.delete(id);
    }
    forgetAccepted(now() - DAY_MS);
  });
  // What the figures of idle mailboxes were is read again when somebody writes to them.
  chores.every(3_600_000, () => boxes.clear());

  return {
    letter: (key: string, envelope: string, keepMs = settings.mailboxDays * DAY_MS): Letter => ({
      n: ++lastN,
      key,
      acceptedAt: now(),
      expiresAt: now() + keepMs,
      envelope,
    }),

    file(letter: Letter, recipient: Did, quiet: boolean): Filed {
      const id = deliveryId(letter, recipient);
      if (accepted.has(id)) return 'repeat';
      const size = letter.envelope.length;
      const box = boxOf(recipient);
      const dropped = !hasRoom(box, size) && box.quiet ? makeRoom(recipient, box, size) : 0;
      if (!hasRoom(box, size)) return { stored: false, dropped };
      box.count++;
      box.bytes += size;
      box.quiet += Number(quiet);
      held.set(id, { letter, recipient, size, quiet });
      accepted.set(id, now());
      newlyAccepted.push(id);
      holding.mark();
      return { stored: true, dropped };
    },

    /** The next ones in order of acceptance, a page at a time. */
    after(recipient: Did, n: number): Letter[] {
      writeHeld();
      return nextPage.all(recipient, n);
    },

    /** The recipient has it, or it is too old to matter. */
    settle(recipient: Did, n: number, id: string) {
      const waiting = held.get(id);
      if (waiting) {
        held.delete(id);
        forget({ ...waiting, letter: n });
        return;
      }
      const row = findMail.one(n, recipient);
      if (row) remove(row);
    },

    /** After a lost commit the disk holds the truth. */
    reload: load,
  };
}
export type Mailbox = ReturnType<typeof createMailbox>;
