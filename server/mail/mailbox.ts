/**
 * What waits for people, and what was delivered but not yet saved by them. New mail is held back until the next commit:
 * a delivery that is settled by then never touches the disk. Several gateways share the other one, `shared/sharedMailbox`.
 */
import type { Did } from '../../src/foundation/records';
import type { Allowances } from '../allowances';
import type { Chores } from '../chores';
import type { Clock } from '../clock';
import { fingerprint, sha256 } from '../credentials';
import type { Disk } from '../disk';
import type { Settings } from '../settings';
import type { Sockets } from '../sockets';
import type { Sources } from '../sources';
import type { Sqlite } from '../store/sqlite/sqliteStore';
import type { AcceptedRows } from './acceptedRows';
import { createMailboxRoom, factsFrom, shareFor } from './mailboxRoom';
import { createRepeats } from './repeats';

/** After a kill everybody is back by then. Longer, and texts could be slipped in above the answers of others. */
const SENT_AGAIN_WITHIN_MS = 60_000;
/** The time of a letter that some of its readers had got before: sent again after a kill, it has to stand where these have it. */
export const timeBeside = (acceptedAt: number, takenAt: number): number =>
  acceptedAt - takenAt < SENT_AGAIN_WITHIN_MS ? Math.min(acceptedAt, takenAt) : acceptedAt;

export type Call = { id: string; action: string; mode: 'audio' | 'video' };
/** What has to be known to wake somebody for a letter. */
export type Wake = {
  sender: Did;
  /** As the sender named it. */
  group?: string;
  call?: Call;
  /** Whether the sender wants to hear that the recipient is away. */
  tellSender: boolean;
  /** Somebody asks to be friends. */
  isRequest?: true;
};

export type Letter = {
  /** The order of acceptance. */
  n: number;
  key: string;
  acceptedAt: number;
  expiresAt: number;
  /** The envelope as JSON text. */
  envelope: string;
  /** Unless it wakes nobody, or nobody any more. */
  wake?: Wake;
  /** Known while it is filed: others cannot be read without it, so it finds room where they find none. */
  isService?: boolean;
  /** Of no use for somebody who is away, so nothing is stored for them: neither the letter nor that it came. */
  isFleeting?: boolean;
};
/** `mark`: the fingerprint by which it is recognised when it comes again. */
type Reader = { recipient: Did; mark: string; isToWake: boolean };
/** A letter that is not written yet. */
type Held = {
  letter: Letter;
  sender: Did;
  /** See `acceptedRows`. */
  source: number;
  size: number;
  quiet: boolean;
  /** Who waits for it: mostly one person, for whom a map would be the dearest part of a letter. */
  readers: Reader[];
};
type MailRow = { letter: number; size: number; quiet: number; strange: number };

/** A delivery id and the number of its letter. */
export type Delivered = readonly [id: string, n: number];

/**
 * `takenAt`: this person has it, or had it within a day, since then. `stored` is false when the mailbox is full. `n` is its number
 * there, and `place` says where the recipient is connected.
 */
export type Filed = { takenAt: number } | FiledNow;
export type FiledNow = {
  stored: boolean;
  dropped: number;
  /** That is why it was not stored. */
  isFull?: boolean;
  place: 'here' | 'elsewhere' | 'away';
  n: number;
};

/** What became of a fleeting letter for somebody who is away. */
export const NOT_NEEDED: FiledNow = { stored: true, dropped: 0, place: 'away', n: 0 };

/** `mostBytes`: a larger letter comes alone. `fromFriends`: only letters of friends. */
export type PageOptions = { mostBytes?: number; fromFriends?: boolean };

export type Mailbox = {
  letter(key: string, envelope: string, keepMs?: number, wake?: Wake): Letter;
  /** At once, or when a database has it that others use, too. */
  file(
    letter: Letter,
    sender: Did,
    recipients: Iterable<Did>,
    quiet: boolean,
  ): [Did, Filed][] | Promise<[Did, Filed][]>;
  /** The next ones in order, a page at a time. With `last` there are no others up to that number. */
  after(recipient: Did, n: number, take: (page: Letter[], last?: number) => void, options?: PageOptions): void;
  /** The recipient has them, or they are too old to matter. */
  settle(recipient: Did, deliveries: readonly Delivered[]): void;
  /** Whether the recipient has still to be woken for it, and nobody else does so. */
  claimWake(recipient: Did, n: number): Promise<boolean>;
  /** That has been done. */
  woken(recipient: Did, n: number): void;
  /** Whether each of these letters still waits for its reader. */
  areUnread(letters: readonly (readonly [recipient: Did, n: number])[]): Promise<boolean[]>;
  /** Who had still to be woken when this gateway ended, and whom nobody else has woken meanwhile. */
  toWake(): { recipient: Did; n: number; wake: Wake }[];
  /** Whether it reads only a few pages at a time, however many people ask for theirs. */
  readsInPieces: boolean;
  /** Whether nothing can lie between these two letters to one person that they have to be sent first. */
  isNext(sent: number, n: number): boolean;
  /**
   * Up to this number there is something to read that was not filed here. `isUnsure`: the database may have lost what it had, and
   * number anew.
   */
  onNews(run: (recipient: Did, n: number, isUnsure?: boolean) => void): void;
  /** One of their connections has ended. */
  left(recipient: Did): void;
};

export const DAY_MS = 86_400_000;
/** On the disk, where many characters take three bytes. */
export const sizeOf = ({ envelope }: Pick<Letter, 'envelope'>): number => Buffer.byteLength(envelope);
/** Mail that waited leaves in pages: each costs its reader a way there and back, and letters may be large. */
export const PAGE = 200;
export const PAGE_BYTES = 1_000_000;
/** What a letter takes for each reader besides itself. */
const ROOM_PER_READER = 200;
/** Each further reader of a letter takes as long to write as so much of its text. */
const READER_AS_BYTES = 1_000;
const MOST_BOXES = 50_000;

/**
 * The recipient's client knows a letter by this. It is made from sender, envelope and recipient, so that an envelope
 * sent again after a crash keeps its id even if the gateway has no trace of the first one. Joined, not added: a sum
 * would keep its parts in memory, and cost more to hash.
 */
export const deliveryId = (letter: { key: string }, recipient: Did) => [letter.key, recipient.slice(-END)].join('');
const END = 16;
export const keyOf = (deliveryId: string) => deliveryId.slice(0, -END);

/**
 * The gateway knows by this what it has taken. It has the whole DID: anybody can name people who end like another one,
 * and these must not take that one's place in a letter to both.
 */
export const markOf = (letter: { key: string }, recipient: Did): string =>
  fingerprint([letter.key, recipient.slice(-2 * END)].join(''));

/** Our own clients' ids are random bytes and need no hash, which would be a tenth of the work. Both forms differ in length. */
export function letterKey(sender: Did, id: unknown, envelope: string): string {
  if (typeof id === 'string' && /^[\w-]{22}$/.test(id)) return [sender.slice(-16), id].join('');
  return sha256(`${sender} ${typeof id === 'string' && id ? id : `#${sha256(envelope).digest('hex')}`}`)
    .digest('base64url')
    .slice(0, 22);
}

type Deps = {
  sqlite: Sqlite;
  settings: Settings;
  disk: Disk;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  chores: Chores;
  clock: Pick<Clock, 'now' | 'earliest' | 'mailTime'>;
  sockets(): Pick<Sockets, 'isOnline'>;
  sources: Pick<Sources, 'surroundingsOf'>;
  acceptedRows: Pick<AcceptedRows, 'sourceOf' | 'add'>;
};

export type OwnMailbox = Mailbox & {
  file(...values: Parameters<Mailbox['file']>): [Did, Filed][];
  /** After a lost commit the disk holds the truth. */
  reload(): void;
};

/** The mailbox of a gateway that stands alone. */
export function createMailbox(deps: Deps): OwnMailbox {
  const { sqlite, settings, disk, allowances, chores, clock, sockets, sources, acceptedRows } = deps;
  const insertLetter = sqlite.write('INSERT INTO letters VALUES (?, ?, ?, ?, ?, ?, ?, ?)');
  const insertMail = sqlite.write('INSERT INTO mail VALUES (?, ?, ?, ?, ?, ?, ?)');
  // Lists of numbers as JSON: a statement for each letter would cost more than all the rest of removing it.
  const takeMail = sqlite.take<MailRow>(`
    DELETE FROM mail WHERE recipient = ? AND letter IN (SELECT value FROM json_each(?))
    RETURNING letter, size, quiet, strange`);
  const takeRead = sqlite.take<{ n: number; sender: Did }>(
    'DELETE FROM letters WHERE readers <= ? AND n IN (SELECT value FROM json_each(?)) RETURNING n, sender',
  );
  const countReaders = sqlite.take<{ sender: Did }>(
    'UPDATE letters SET readers = readers - ? WHERE n IN (SELECT value FROM json_each(?)) RETURNING sender',
  );
  const pageOf = (mail: string) =>
    sqlite.read<Omit<Letter, 'wake'> & { wake: string | null; sender: Did }>(`
      SELECT n, key, accepted_at AS acceptedAt, expires_at AS expiresAt, envelope, sender, iif(unwoken, wake, NULL) AS wake
      FROM (
        SELECT letter, unwoken, sum(size) OVER (ORDER BY letter) - size AS bytes_before
        FROM (SELECT letter, size, unwoken FROM ${mail} ORDER BY letter LIMIT ${PAGE})
      ) JOIN letters ON n = letter WHERE bytes_before < ? ORDER BY letter`);
  const nextPage = pageOf('mail WHERE recipient = ? AND letter > ?');
  const nextOfFriends = pageOf(`
    mail JOIN letters ON n = letter WHERE recipient = ? AND letter > ?
    AND EXISTS (SELECT 1 FROM friends WHERE did = recipient AND friend = sender)`);
  const unwoken = sqlite.read<{ recipient: Did; n: number; sender: Did; wake: string }>(
    'SELECT recipient, n, sender, wake FROM mail JOIN letters ON n = letter WHERE unwoken = 1',
  );
  const isThere = sqlite.read('SELECT 1 FROM mail WHERE recipient = ? AND letter = ?');
  const isUnwoken = sqlite.read('SELECT 1 FROM mail WHERE recipient = ? AND letter = ? AND unwoken = 1');
  const noteWoken = sqlite.write('UPDATE mail SET unwoken = 0 WHERE recipient = ? AND letter = ?');
  let lastN = sqlite.read<{ n: number | null }>('SELECT max(n) AS n FROM letters').one()?.n ?? 0;
  const facts = factsFrom(sqlite);
  const isKnown = (did: Did) => sockets().isOnline(did) || facts.hasKeys(did);
  const room = createMailboxRoom({ facts: { ...facts, isKnown }, settings, clock, remove, writeHeld });
  /** All that came since the last commit, from the first number on. */
  let held: (Held | undefined)[] = [];
  let firstHeld = 0;
  /**
   * Letters that lost readers since the last commit. Those to a group lose most of them within a moment, and each count
   * writes the whole letter again.
   */
  const lost = new Map<number, { size: number; readers: number }>();
  const repeats = createRepeats({ sqlite, chores, clock });

  const heldAt = (n: number) => (n < firstHeld ? undefined : held[n - firstHeld]);
  const heldFor = (recipient: Did, n: number) => heldAt(n)?.readers.find((reader) => reader.recipient === recipient);

  function writeHeld() {
    for (const one of held) {
      if (!one) continue;
      const { letter, sender, source, size, quiet, readers } = one;
      const { n, key, acceptedAt, expiresAt, envelope, wake } = letter;
      const wakes = wake && readers.some(({ isToWake }) => isToWake) ? wakeText(wake) : null;
      insertLetter(n, key, acceptedAt, expiresAt, readers.length, envelope, sender, wakes);
      allowances.use(sender, size + readers.length * ROOM_PER_READER);
      for (const { recipient, mark, isToWake } of readers) {
        const strange = !quiet && room.isStrange(sender, recipient, size);
        if (strange) room.boxOf(recipient).strange++;
        insertMail(recipient, n, size, Number(quiet), Number(strange), expiresAt, Number(isToWake));
        repeats.keep(source, mark);
      }
    }
    held = [];
  }

  function writeLost() {
    const byReaders = new Map<number, number[]>();
    for (const [n, { readers }] of lost) {
      const letters = byReaders.get(readers);
      if (letters) letters.push(n);
      else byReaders.set(readers, [n]);
    }
    for (const [readers, letters] of byReaders) {
      const numbers = JSON.stringify(letters);
      const read = takeRead(readers, numbers);
      for (const { n, sender } of read) allowances.use(sender, -lost.get(n)!.size - readers * ROOM_PER_READER);
      if (read.length < letters.length)
        for (const { sender } of countReaders(readers, numbers)) allowances.use(sender, -readers * ROOM_PER_READER);
    }
    lost.clear();
  }
  const holding = sqlite.holdBack(() => {
    // What goes makes room for what comes: an empty page would be overwritten and written to the disk.
    writeLost();
    writeHeld();
    repeats.write();
  });

  function remove(recipient: Did, letters: readonly number[]) {
    const rows = letters.length ? takeMail(recipient, JSON.stringify(letters)) : [];
    for (const row of rows) {
      lost.set(row.letter, { size: row.size, readers: (lost.get(row.letter)?.readers ?? 0) + 1 });
      room.forget(recipient, row);
    }
  }

  const nextMail = sqlite.read<{ recipient: Did; letter: number; expiresAt: number }>(`
    SELECT recipient, letter, expires_at AS expiresAt FROM mail WHERE (recipient, letter) > (?, ?)
    ORDER BY recipient, letter LIMIT 500`);
  let swept = { recipient: '', letter: 0 };
  // Round and round in small helpings, since everybody waits meanwhile. An index would make every letter a fifth dearer.
  chores.every(500, () => {
    const rows = nextMail.all(swept.recipient, swept.letter);
    swept = rows.at(-1) ?? { recipient: '', letter: 0 };
    const time = clock.earliest();
    for (const { recipient, letter, expiresAt } of rows) if (expiresAt <= time) remove(recipient, [letter]);
  });
  chores.every(10_000, () => {
    if (room.boxCount() <= MOST_BOXES) return;
    writeHeld();
    room.countAgain();
  });

  return {
    letter: (key, envelope, keepMs = settings.mailboxDays * DAY_MS, wake) => ({
      n: ++lastN,
      key,
      acceptedAt: clock.mailTime(),
      expiresAt: clock.now() + keepMs,
      envelope,
      wake,
    }),

    file(letter, sender, recipients, quiet) {
      const { n } = letter;
      const size = sizeOf(letter);
      const readers: Reader[] = [];
      const filed: [Did, Filed][] = [];
      /** Most of what is for people who are there is gone again before it is written. */
      let bytes = 0;
      for (const recipient of recipients) {
        const mark = markOf(letter, recipient);
        const takenAt = repeats.takenAt(mark);
        if (takenAt !== undefined) {
          letter.acceptedAt = timeBeside(letter.acceptedAt, takenAt);
          filed.push([recipient, { takenAt }]);
          continue;
        }
        const isOnline = sockets().isOnline(recipient);
        if (letter.isFleeting && !isOnline) {
          filed.push([recipient, NOT_NEEDED]);
          continue;
        }
        let stored = false;
        let dropped = 0;
        let isFull = false;
        if (disk.hasRoomFor(isOnline ? 'live' : 'mail') && allowances.hasRoom(sender, size, isOnline)) {
          const share = shareFor(letter);
          stored = room.hasRoom(recipient, size, share);
          if (!stored) {
            dropped = room.makeRoom(sender, recipient, size, quiet);
            stored = room.hasRoom(recipient, size, share);
            isFull = !stored;
          }
          if (!isOnline) bytes += bytes ? READER_AS_BYTES : size;
        }
        if (stored) readers.push({ recipient, mark, isToWake: letter.wake !== undefined });
        filed.push([recipient, { stored, dropped, isFull, place: isOnline ? 'here' : 'away', n }]);
      }
      const network = sources.surroundingsOf(sender);
      for (const { recipient, mark } of readers) {
        const box = room.boxOf(recipient);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        repeats.add(network, mark, letter.acceptedAt);
      }
      if (!held.length) firstHeld = n;
      held[n - firstHeld] = undefined;
      if (readers.length) {
        acceptedRows.add(network, readers.length);
        held[n - firstHeld] = { letter, sender, source: acceptedRows.sourceOf(network), size, quiet, readers };
      }
      holding.mark(bytes);
      return filed;
    },

    after(recipient, n, take, { mostBytes = PAGE_BYTES, fromFriends = false } = {}) {
      writeHeld();
      const rows = (fromFriends ? nextOfFriends : nextPage).all(recipient, n, Math.min(mostBytes, PAGE_BYTES));
      const page = rows.map(({ wake, sender, ...letter }): Letter => {
        return { ...letter, wake: wake === null ? undefined : { sender, ...JSON.parse(wake) } };
      });
      take(page, page.length ? undefined : fromFriends ? lastN : n);
    },

    settle(recipient, deliveries) {
      const written: number[] = [];
      for (const [, n] of deliveries) {
        const waiting = heldAt(n);
        const at = waiting?.readers.findIndex((reader) => reader.recipient === recipient) ?? -1;
        if (!waiting || at < 0) {
          written.push(n);
          continue;
        }
        const [reader] = waiting.readers.splice(at, 1);
        if (!waiting.readers.length) held[n - firstHeld] = undefined;
        // What comes once more stands with its sender where its reader has it; of an edit it must be known that it had been there in time.
        if (waiting.letter.isService || !waiting.quiet) repeats.keep(waiting.source, reader!.mark);
        room.forget(recipient, { size: waiting.size, quiet: Number(waiting.quiet), strange: 0 });
      }
      remove(recipient, written);
    },

    claimWake: async (recipient, n) => heldFor(recipient, n)?.isToWake ?? isUnwoken.one(recipient, n) !== undefined,
    woken(recipient, n) {
      const reader = heldFor(recipient, n);
      if (reader) reader.isToWake = false;
      else noteWoken(recipient, n);
    },
    areUnread: async (letters) =>
      letters.map(([recipient, n]) => heldFor(recipient, n) !== undefined || isThere.one(recipient, n) !== undefined),
    toWake: () =>
      unwoken.all().map(({ recipient, n, sender, wake }) => ({ recipient, n, wake: { sender, ...JSON.parse(wake) } })),
    readsInPieces: false,
    // All of it is filed here, and delivered in that order.
    isNext: () => true,
    onNews() {},
    left() {},

    reload() {
      repeats.undo();
      held = [];
      lost.clear();
      room.countAgain();
    },
  };
}

/** The sender stands beside it. Most letters say no more than this, and none of them has to be turned into text. */
const PLAIN = '{"tellSender":true}';
const wakeText = ({ sender: _, ...wake }: Wake) =>
  wake.tellSender && !wake.group && !wake.call && !wake.isRequest ? PLAIN : JSON.stringify(wake);
