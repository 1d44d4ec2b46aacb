/**
 * The mailboxes of a single gateway: envelopes that wait for people, or that their apps have not confirmed as saved. New envelopes stay in
 * memory until the next commit of the database, so an envelope that is confirmed before that is never written to disk. Several gateways
 * with one database use `shared/sharedMailbox` instead.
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
import { createMailboxRoom, factsFrom, maxShareFor } from './mailboxRoom';
import { createRepeats } from './repeats';

/**
 * After a crash of the gateway, all apps have sent their messages again within this time. If this time were longer, people could insert
 * messages above earlier answers of others.
 */
const MAX_RESEND_DELAY_MS = 60_000;
/**
 * Returns the time for an envelope that is sent again, although some readers received it before a crash. If it is sent again soon, it keeps
 * its first time, and so has the same place in the conversation for all of them.
 */
export const timeWhenSentAgain = (acceptedAt: number, takenAt: number): number =>
  acceptedAt - takenAt < MAX_RESEND_DELAY_MS ? Math.min(acceptedAt, takenAt) : acceptedAt;

export type Call = { id: string; action: string; mode: 'audio' | 'video' };
/** What the gateway needs to know to wake somebody for an envelope. */
export type Wake = {
  sender: Did;
  /** The id of the group, as the sender gave it. */
  group?: string;
  call?: Call;
  /** Whether the sender wants to be told that the recipient is away. */
  tellSender: boolean;
  /** The envelope is a friend request. */
  isRequest?: true;
};

/** An envelope with what the gateway notes about it. In the database, envelopes are called letters. */
export type MailboxItem = {
  /** The number of the envelope. Envelopes are numbered in the order in which they were accepted. */
  n: number;
  key: string;
  acceptedAt: number;
  expiresAt: number;
  /** The envelope as JSON. */
  envelope: string;
  /** Undefined if nobody has to be woken for this envelope, or not any more. */
  wake?: Wake;
  /**
   * Other messages cannot be read correctly without this one, so it is stored even if the mailbox is full. Only set while it is being
   * stored.
   */
  isService?: boolean;
  /** A signal that is useless later, such as typing. Nothing is stored about it for people who are away. */
  isFleeting?: boolean;
};
/** `mark` is the fingerprint by which the gateway recognises this envelope when it is sent again. */
type Reader = { recipient: Did; mark: string; isToWake: boolean };
/** An envelope that is not written to the database yet. */
type Held = {
  item: MailboxItem;
  sender: Did;
  /** The number of the sender's network, see `acceptedRows`. */
  source: number;
  size: number;
  quiet: boolean;
  /** The readers who have not confirmed it. An array, because there is mostly one, and a map would take more memory than all the rest. */
  readers: Reader[];
};
type MailRow = { letter: number; size: number; quiet: number; strange: number };

/** A delivery id and the number of its envelope. */
export type Delivered = readonly [id: string, n: number];

/**
 * What became of an envelope for one recipient. `takenAt`: the envelope was sent again, and was first accepted at this time. `stored` is
 * false if the envelope was refused. `dropped` says how many other envelopes were removed for it, `n` is its number in the mailbox, and
 * `place` says where the recipient is connected.
 */
export type Filed = { takenAt: number } | FiledNow;
export type FiledNow = {
  stored: boolean;
  dropped: number;
  /** The envelope was refused because the mailbox is full. */
  isFull?: boolean;
  place: 'here' | 'elsewhere' | 'away';
  n: number;
};

/** The result for a fleeting signal to a person who is away. */
export const RESULT_FOR_FLEETING_SIGNAL: FiledNow = { stored: true, dropped: 0, place: 'away', n: 0 };

/**
 * `mostBytes` limits the size of a page of envelopes, but a single envelope may be larger. `fromFriends`: the page has only envelopes from
 * friends.
 */
export type PageOptions = { mostBytes?: number; fromFriends?: boolean };

export type Mailbox = {
  createItem(key: string, envelope: string, keepMs?: number, wake?: Wake): MailboxItem;
  /** Stores an envelope for its recipients. Returns a promise if several gateways share the database. */
  file(
    item: MailboxItem,
    sender: Did,
    recipients: Iterable<Did>,
    quiet: boolean,
  ): [Did, Filed][] | Promise<[Did, Filed][]>;
  /**
   * Reads a page of envelopes with numbers above `n`, in their order. If `take` gets `last`, there are no more envelopes up to that number.
   */
  after(recipient: Did, n: number, take: (page: MailboxItem[], last?: number) => void, options?: PageOptions): void;
  /** Removes envelopes that the recipient has saved, or that have expired. */
  settle(recipient: Did, deliveries: readonly Delivered[]): void;
  /**
   * Returns whether the caller has to wake the recipient for this envelope. False if the recipient was already woken for it, or if another
   * gateway does so.
   */
  claimWake(recipient: Did, n: number): Promise<boolean>;
  /** Notes that the recipient was woken for this envelope. */
  woken(recipient: Did, n: number): void;
  /** Returns for each of these envelopes whether it is still in the mailbox. */
  areUnread(envelopes: readonly (readonly [recipient: Did, n: number])[]): Promise<boolean[]>;
  /** People who still had to be woken when this gateway ended, and whom no other gateway has woken since. */
  toWake(): { recipient: Did; n: number; wake: Wake }[];
  /** True if this mailbox reads only a few pages of envelopes at a time, however many people connect at once. */
  readsInPieces: boolean;
  /** Whether envelope `n` directly follows envelope `sent`, so that the person can have no other envelope between them. */
  isNext(sent: number, n: number): boolean;
  /**
   * Calls `run` when another gateway has stored envelopes for a person, up to this number. `isUnsure`: the database may have lost envelopes
   * in a crash, and use their numbers again.
   */
  onNews(run: (recipient: Did, n: number, isUnsure?: boolean) => void): void;
  /** One connection of this person has ended. */
  left(recipient: Did): void;
};

export const DAY_MS = 86_400_000;
/** The size of an envelope on the disk in bytes. Many characters take three. */
export const sizeOf = ({ envelope }: Pick<MailboxItem, 'envelope'>): number => Buffer.byteLength(envelope);
/** Waiting envelopes are sent in pages: small pages cost the reader many round trips, and large ones need much memory. */
export const MAX_ENVELOPES_PER_PAGE = 200;
export const MAX_PAGE_BYTES = 1_000_000;
/** What an envelope takes on the disk for each reader, in addition to its own size. */
const DISK_BYTES_PER_READER = 200;
/** Storing an envelope for one more reader takes as long as writing this many bytes. */
const WRITING_COST_PER_READER_BYTES = 1_000;
const MAX_COUNTED_MAILBOXES = 50_000;

/**
 * The id by which the recipient's app knows an envelope. It is made from the sender, the envelope and the recipient. So an envelope that is
 * sent again after a crash keeps its id, even if the gateway has no trace of the first one. `join` instead of `+`, because an added string
 * would keep its parts in memory, and take longer to hash.
 */
export const deliveryId = (item: { key: string }, recipient: Did) =>
  [item.key, recipient.slice(-DID_ENDING_LENGTH)].join('');
const DID_ENDING_LENGTH = 16;
export const keyOf = (deliveryId: string) => deliveryId.slice(0, -DID_ENDING_LENGTH);

/**
 * The fingerprint by which the gateway recognises an envelope that is sent again. It contains the whole DID of the recipient: anybody can
 * create a DID with the same end, and must not take the place of the real recipient in an envelope to both.
 */
export const fingerprintOf = (item: { key: string }, recipient: Did): string =>
  fingerprint([item.key, recipient.slice(-2 * DID_ENDING_LENGTH)].join(''));

/**
 * Ids of our own apps are random and used without a hash, which would be a tenth of the gateway's work. Keys with and without a hash differ
 * in length, so they cannot collide.
 */
export function envelopeKey(sender: Did, id: unknown, envelope: string): string {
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
  /** Forgets everything in memory after a failed commit of the database, because only the disk is right then. */
  reload(): void;
};

export function createMailbox(deps: Deps): OwnMailbox {
  const { sqlite, settings, disk, allowances, chores, clock, sockets, sources, acceptedRows } = deps;
  const insertEnvelope = sqlite.write('INSERT INTO letters VALUES (?, ?, ?, ?, ?, ?, ?, ?)');
  const insertMail = sqlite.write('INSERT INTO mail VALUES (?, ?, ?, ?, ?, ?, ?)');
  // Lists of numbers are passed as JSON, because a statement for each envelope would cost more than the rest of its removal.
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
    sqlite.read<Omit<MailboxItem, 'wake'> & { wake: string | null; sender: Did }>(`
      SELECT n, key, accepted_at AS acceptedAt, expires_at AS expiresAt, envelope, sender, iif(unwoken, wake, NULL) AS wake
      FROM (
        SELECT letter, unwoken, sum(size) OVER (ORDER BY letter) - size AS bytes_before
        FROM (SELECT letter, size, unwoken FROM ${mail} ORDER BY letter LIMIT ${MAX_ENVELOPES_PER_PAGE})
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
  /** Envelopes that came since the last commit of the database. The first one has the number `firstHeld`. */
  let held: (Held | undefined)[] = [];
  let firstHeld = 0;
  /**
   * Envelopes that readers have confirmed since the last commit of the database. They are collected, because most members of a group
   * confirm an envelope within a moment, and each change of its number of readers writes the whole envelope again.
   */
  const lost = new Map<number, { size: number; readers: number }>();
  const repeats = createRepeats({ sqlite, chores, clock });

  const heldAt = (n: number) => (n < firstHeld ? undefined : held[n - firstHeld]);
  const heldFor = (recipient: Did, n: number) => heldAt(n)?.readers.find((reader) => reader.recipient === recipient);

  function writeHeld() {
    for (const one of held) {
      if (!one) continue;
      const { item, sender, source, size, quiet, readers } = one;
      const { n, key, acceptedAt, expiresAt, envelope, wake } = item;
      const wakes = wake && readers.some(({ isToWake }) => isToWake) ? wakeText(wake) : null;
      insertEnvelope(n, key, acceptedAt, expiresAt, readers.length, envelope, sender, wakes);
      allowances.use(sender, size + readers.length * DISK_BYTES_PER_READER);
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
      const envelopes = byReaders.get(readers);
      if (envelopes) envelopes.push(n);
      else byReaders.set(readers, [n]);
    }
    for (const [readers, envelopes] of byReaders) {
      const numbers = JSON.stringify(envelopes);
      const read = takeRead(readers, numbers);
      for (const { n, sender } of read) allowances.use(sender, -lost.get(n)!.size - readers * DISK_BYTES_PER_READER);
      if (read.length < envelopes.length)
        for (const { sender } of countReaders(readers, numbers))
          allowances.use(sender, -readers * DISK_BYTES_PER_READER);
    }
    lost.clear();
  }
  const holding = sqlite.holdBack(() => {
    // Deletes before it inserts, so that new rows use the free pages. Otherwise these would be overwritten with zeros and written to disk.
    writeLost();
    writeHeld();
    repeats.write();
  });

  function remove(recipient: Did, numbers: readonly number[]) {
    const rows = numbers.length ? takeMail(recipient, JSON.stringify(numbers)) : [];
    for (const row of rows) {
      lost.set(row.letter, { size: row.size, readers: (lost.get(row.letter)?.readers ?? 0) + 1 });
      room.forget(recipient, row);
    }
  }

  const nextMail = sqlite.read<{ recipient: Did; letter: number; expiresAt: number }>(`
    SELECT recipient, letter, expires_at AS expiresAt FROM mail WHERE (recipient, letter) > (?, ?)
    ORDER BY recipient, letter LIMIT 500`);
  let swept = { recipient: '', letter: 0 };
  // Looks for expired envelopes in small steps, because everybody waits meanwhile. An index would make storing each envelope a fifth more
  // expensive.
  chores.every(500, () => {
    const rows = nextMail.all(swept.recipient, swept.letter);
    swept = rows.at(-1) ?? { recipient: '', letter: 0 };
    const time = clock.earliest();
    for (const { recipient, letter, expiresAt } of rows) if (expiresAt <= time) remove(recipient, [letter]);
  });
  chores.every(10_000, () => {
    if (room.boxCount() <= MAX_COUNTED_MAILBOXES) return;
    writeHeld();
    room.forgetCounts();
  });

  return {
    createItem: (key, envelope, keepMs = settings.mailboxDays * DAY_MS, wake) => ({
      n: ++lastN,
      key,
      acceptedAt: clock.mailTime(),
      expiresAt: clock.now() + keepMs,
      envelope,
      wake,
    }),

    file(item, sender, recipients, quiet) {
      const { n } = item;
      const size = sizeOf(item);
      const readers: Reader[] = [];
      const filed: [Did, Filed][] = [];
      /**
       * How many bytes the next commit of the database has to write for this envelope. Connected people do not count, because most of them
       * confirm an envelope before it is written.
       */
      let bytes = 0;
      for (const recipient of recipients) {
        const mark = fingerprintOf(item, recipient);
        const takenAt = repeats.takenAt(mark);
        if (takenAt !== undefined) {
          item.acceptedAt = timeWhenSentAgain(item.acceptedAt, takenAt);
          filed.push([recipient, { takenAt }]);
          continue;
        }
        const isOnline = sockets().isOnline(recipient);
        if (item.isFleeting && !isOnline) {
          filed.push([recipient, RESULT_FOR_FLEETING_SIGNAL]);
          continue;
        }
        let stored = false;
        let dropped = 0;
        let isFull = false;
        if (disk.hasRoomFor(isOnline ? 'live' : 'mail') && allowances.hasRoom(sender, size, isOnline)) {
          const share = maxShareFor(item);
          stored = room.hasRoom(recipient, size, share);
          if (!stored) {
            dropped = room.makeRoom(sender, recipient, size, quiet);
            stored = room.hasRoom(recipient, size, share);
            isFull = !stored;
          }
          if (!isOnline) bytes += bytes ? WRITING_COST_PER_READER_BYTES : size;
        }
        if (stored) readers.push({ recipient, mark, isToWake: item.wake !== undefined });
        filed.push([recipient, { stored, dropped, isFull, place: isOnline ? 'here' : 'away', n }]);
      }
      const network = sources.surroundingsOf(sender);
      for (const { recipient, mark } of readers) {
        const box = room.boxOf(recipient);
        box.count++;
        box.bytes += size;
        box.quiet += Number(quiet);
        repeats.add(network, mark, item.acceptedAt);
      }
      if (!held.length) firstHeld = n;
      held[n - firstHeld] = undefined;
      if (readers.length) {
        acceptedRows.add(network, readers.length);
        held[n - firstHeld] = { item, sender, source: acceptedRows.sourceOf(network), size, quiet, readers };
      }
      holding.mark(bytes);
      return filed;
    },

    after(recipient, n, take, { mostBytes = MAX_PAGE_BYTES, fromFriends = false } = {}) {
      writeHeld();
      const rows = (fromFriends ? nextOfFriends : nextPage).all(recipient, n, Math.min(mostBytes, MAX_PAGE_BYTES));
      const page = rows.map(({ wake, sender, ...item }): MailboxItem => {
        return { ...item, wake: wake === null ? undefined : { sender, ...JSON.parse(wake) } };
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
        // If this envelope is sent again, the gateway has to know when it first came: a message keeps its place in the conversation, and an
        // edit counts as made before the time limit.
        if (waiting.item.isService || !waiting.quiet) repeats.keep(waiting.source, reader!.mark);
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
    areUnread: async (envelopes) =>
      envelopes.map(([recipient, n]) => heldFor(recipient, n) !== undefined || isThere.one(recipient, n) !== undefined),
    toWake: () =>
      unwoken.all().map(({ recipient, n, sender, wake }) => ({ recipient, n, wake: { sender, ...JSON.parse(wake) } })),
    readsInPieces: false,
    // This gateway stores all envelopes itself, and delivers them in their order.
    isNext: () => true,
    onNews() {},
    left() {},

    reload() {
      repeats.undo();
      held = [];
      lost.clear();
      room.forgetCounts();
    },
  };
}

/** The JSON text of most values of `Wake`, so that it need not be encoded each time. The sender has a column of its own. */
const USUAL_WAKE_JSON = '{"tellSender":true}';
const wakeText = ({ sender: _, ...wake }: Wake) =>
  wake.tellSender && !wake.group && !wake.call && !wake.isRequest ? USUAL_WAKE_JSON : JSON.stringify(wake);
