/**
 * The mailboxes of a single gateway. They have the envelopes that wait for people who are away, and those that an app has not confirmed as
 * saved yet. New envelopes stay in memory until the next commit of the database. An envelope that is confirmed before that is never written
 * to the disk. Several gateways with one database use `shared/sharedMailbox` instead.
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
 * After a crash of the gateway, apps send unconfirmed messages again. If one arrives within this time after it was first accepted, it keeps
 * its first time. With a longer limit, people could insert messages above answers that others have already written.
 */
const MESSAGE_ACCEPTED_TWICE_KEEPS_FIRST_TIME_WITHIN_MS = 60_000;
/**
 * Returns the time for an envelope that an app sends again after a crash of the gateway, when some recipients already have it. `takenAt` is
 * when it was first accepted. If that was not long ago, the envelope keeps this time, so that it has the same place in the conversation for
 * all readers.
 */
export const timeWhenSentAgain = (acceptedAt: number, takenAt: number): number =>
  acceptedAt - takenAt < MESSAGE_ACCEPTED_TWICE_KEEPS_FIRST_TIME_WITHIN_MS ? Math.min(acceptedAt, takenAt) : acceptedAt;

export type Call = { id: string; action: string; mode: 'audio' | 'video' };
/** What the gateway needs to know about an envelope to send its recipient a push notification. */
export type Wake = {
  sender: Did;
  /** The id of the group to which the envelope was sent. The sender has named it, and the gateway has not checked it. */
  group?: string;
  call?: Call;
  /** Whether the sender is told if the recipient is away. */
  tellSender: boolean;
  /** True if the envelope is a friend request. */
  isRequest?: true;
};

/** An envelope, and what the gateway notes about it. The tables of the database call envelopes letters. */
export type MailboxItem = {
  /** The number of the envelope. Envelopes are numbered in the order in which the gateway accepted them. */
  n: number;
  key: string;
  acceptedAt: number;
  expiresAt: number;
  /** The envelope as JSON text. */
  envelope: string;
  /** What is needed to send the recipient a push notification. Undefined if the envelope needs none, or if it was already sent. */
  wake?: Wake;
  /**
   * True for an important signal, such as keys. Other messages cannot be read correctly without it, so it is stored even if the mailbox is
   * full. Only set while the envelope is being stored.
   */
  isService?: boolean;
  /** True for a signal that is useless a moment later, such as that somebody is typing. It is not stored for people who are away. */
  isFleeting?: boolean;
};
/**
 * A recipient who has not confirmed an envelope yet. `mark` is the fingerprint by which the gateway recognises this envelope if it is sent
 * again.
 */
type Reader = { recipient: Did; mark: string; isToWake: boolean };
/** An envelope that is only in memory, because it has not been written to the database yet. */
type Held = {
  item: MailboxItem;
  sender: Did;
  /** The number of the sender's IP network in the table `accepted`, see `acceptedRows`. */
  source: number;
  size: number;
  quiet: boolean;
  /**
   * The recipients who have not confirmed the envelope. This is an array, because there is mostly only one recipient, and a map would take
   * more memory than everything else that is kept for the envelope.
   */
  readers: Reader[];
};
type MailRow = { letter: number; size: number; quiet: number; strange: number };

/** Identifies a delivery that the recipient's app has confirmed: by its id, and by the number of the envelope in the mailbox. */
export type Delivered = readonly [id: string, n: number];

/** What became of an envelope for one recipient. If the gateway already had the envelope, `takenAt` is when it was first accepted. */
export type Filed = { takenAt: number } | FiledNow;
export type FiledNow = {
  /** False if the envelope was refused. */
  stored: boolean;
  /** How many other envelopes were removed from the full mailbox to make space for this one. */
  dropped: number;
  /** If the envelope was refused: whether this was because the mailbox is full. */
  isFull?: boolean;
  /** Whether the recipient is connected to this gateway, to another one, or not at all. */
  place: 'here' | 'elsewhere' | 'away';
  /** The number of the envelope in the mailbox. */
  n: number;
};

/** The result for a signal such as typing, if the recipient is away: it counts as stored, although it was discarded. */
export const RESULT_FOR_FLEETING_SIGNAL: FiledNow = { stored: true, dropped: 0, place: 'away', n: 0 };

/**
 * Options for reading a page of envelopes. `mostBytes` limits its size, but one envelope is always read, however large it is. With
 * `fromFriends`, the page has only envelopes from friends.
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
   * Reads the next page of envelopes, with numbers above `n`, and passes it to `take`. If `take` also gets `last`, this is the last page,
   * and the mailbox was read up to this number.
   */
  after(recipient: Did, n: number, take: (page: MailboxItem[], last?: number) => void, options?: PageOptions): void;
  /** Removes envelopes from the mailbox, because the recipient's app has saved them, or because they have expired. */
  removeEnvelopes(recipient: Did, deliveries: readonly Delivered[]): void;
  /**
   * Resolves to true if this gateway has to send the recipient a push notification for this envelope. False if none is needed any more, or
   * if another gateway is sending it.
   */
  claimWake(recipient: Did, n: number): Promise<boolean>;
  /** Notes that the recipient needs no further push notification for this envelope. */
  woken(recipient: Did, n: number): void;
  /** Returns for each of these envelopes whether it is still in the mailbox. */
  areUnread(envelopes: readonly (readonly [recipient: Did, n: number])[]): Promise<boolean[]>;
  /** The envelopes that still needed a push notification when this gateway was last stopped. */
  toWake(): { recipient: Did; n: number; wake: Wake }[];
  /** True if the mailbox itself limits how many pages of envelopes it reads at the same time. Then its callers need not do so. */
  readsInPieces: boolean;
  /**
   * True if this person has no other envelope between those with the numbers `sent` and `n`. Then the envelope `n` can be sent without
   * reading the mailbox.
   */
  isNext(sent: number, n: number): boolean;
  /**
   * Sets the callback for new envelopes that have to be read from the mailbox, for example because another gateway has stored them. `n` is
   * the number of the last one. `isUnsure`: the database may have lost envelopes in a crash, and may give their numbers to new ones.
   */
  onNews(run: (recipient: Did, n: number, isUnsure?: boolean) => void): void;
  /** Call this when a connection of this person has ended. After the last one, no more envelopes are read for this person. */
  left(recipient: Did): void;
};

export const DAY_MS = 86_400_000;
/** The size of an envelope in bytes. The number of characters would be too small, because many of them take up to three bytes. */
export const sizeOf = ({ envelope }: Pick<MailboxItem, 'envelope'>): number => Buffer.byteLength(envelope);
/**
 * Waiting envelopes are sent in pages of at most this many envelopes and bytes. With smaller pages, the reader would wait for more round
 * trips. Larger ones would need more memory.
 */
export const MAX_ENVELOPES_PER_MAILBOX_PAGE = 200;
export const MAX_MAILBOX_PAGE_BYTES = 1_000_000;
/** How many bytes an envelope uses on the disk for each recipient, in addition to its own size. */
const EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT = 200;
/** Storing an envelope for one more recipient takes about as long as writing this many bytes. */
const ESTIMATED_DATABASE_WRITE_PER_FURTHER_RECIPIENT_BYTES = 1_000;
const FORGET_ALL_CACHED_MAILBOX_SIZES_IF_MORE_THAN = 50_000;

/**
 * The delivery id, by which the recipient's app recognises an envelope: the envelope's key, followed by the end of the recipient's DID. The
 * key depends only on the sender and the envelope. So an envelope that is sent again after a crash gets the same id, even if the gateway
 * has lost the first one. The parts are joined by `join`, because JavaScript looks up texts that were joined by `+` more slowly in a `Map`.
 */
export const deliveryId = (item: { key: string }, recipient: Did) =>
  [item.key, recipient.slice(-RECIPIENT_DID_CHARACTERS_IN_DELIVERY_ID)].join('');
const RECIPIENT_DID_CHARACTERS_IN_DELIVERY_ID = 16;
export const keyOf = (deliveryId: string) => deliveryId.slice(0, -RECIPIENT_DID_CHARACTERS_IN_DELIVERY_ID);

/**
 * The fingerprint by which the gateway recognises an envelope that is sent again to the same recipient. It contains the whole DID of the
 * recipient, and not only its end. Anybody can create a DID with the same end. If an envelope went to both, one of them would count as a
 * duplicate and get nothing.
 */
export const fingerprintOf = (item: { key: string }, recipient: Did): string =>
  fingerprint([item.key, recipient.slice(-2 * RECIPIENT_DID_CHARACTERS_IN_DELIVERY_ID)].join(''));

/**
 * A short text by which the gateway recognises an envelope, made from its sender and its id. Ids of our own apps are random, and are used
 * as they are, because hashing them would take a tenth of the gateway's work. All other ids are hashed. If there is no id, the whole
 * envelope is hashed. Texts with and without a hash have different lengths, so they are never equal.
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
  /** Forgets everything in memory after a failed commit of the database, because it may differ from what is on the disk. */
  reload(): void;
};

export function createMailbox(deps: Deps): OwnMailbox {
  const { sqlite, settings, disk, allowances, chores, clock, sockets, sources, acceptedRows } = deps;
  const insertEnvelope = sqlite.write('INSERT INTO letters VALUES (?, ?, ?, ?, ?, ?, ?, ?)');
  const insertMail = sqlite.write('INSERT INTO mail VALUES (?, ?, ?, ?, ?, ?, ?)');
  // The numbers of envelopes are passed as one JSON list, because a statement for each envelope would take longer than all the other work.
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
        FROM (SELECT letter, size, unwoken FROM ${mail} ORDER BY letter LIMIT ${MAX_ENVELOPES_PER_MAILBOX_PAGE})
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
  /**
   * Envelopes that arrived since the last commit of the database. The number of the first one is `firstHeld`. An envelope that all
   * recipients have confirmed is undefined.
   */
  let held: (Held | undefined)[] = [];
  let firstHeld = 0;
  /**
   * For each envelope in the database that was removed from a mailbox since the last commit: its size, and from how many mailboxes it was
   * removed. Its number of readers is only changed with the next commit, because each change writes the whole envelope again, and most
   * members of a group confirm an envelope at nearly the same time.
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
      allowances.use(sender, size + readers.length * EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT);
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
      for (const { n, sender } of read)
        allowances.use(sender, -lost.get(n)!.size - readers * EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT);
      if (read.length < envelopes.length)
        for (const { sender } of countReaders(readers, numbers))
          allowances.use(sender, -readers * EXTRA_DISK_BYTES_PER_ENVELOPE_RECIPIENT);
    }
    lost.clear();
  }
  const holding = sqlite.holdBack(() => {
    // Deletes old envelopes before it writes new ones, so that the new ones can use the same pages of the file. Pages that stay free are
    // overwritten with zeros, which would cost another write.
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
  // Looks for expired envelopes in small steps, because all clients wait while the database searches. With an index, the search would be
  // faster, but storing each envelope would take a fifth longer.
  chores.every(500, () => {
    const rows = nextMail.all(swept.recipient, swept.letter);
    swept = rows.at(-1) ?? { recipient: '', letter: 0 };
    const time = clock.earliest();
    for (const { recipient, letter, expiresAt } of rows) if (expiresAt <= time) remove(recipient, [letter]);
  });
  chores.every(10_000, () => {
    if (room.boxCount() <= FORGET_ALL_CACHED_MAILBOX_SIZES_IF_MORE_THAN) return;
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
       * How many bytes the next commit of the database will have to write for this envelope. Recipients who are connected do not count,
       * because most of them confirm an envelope before it is written.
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
          if (!isOnline) bytes += bytes ? ESTIMATED_DATABASE_WRITE_PER_FURTHER_RECIPIENT_BYTES : size;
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

    after(recipient, n, take, { mostBytes = MAX_MAILBOX_PAGE_BYTES, fromFriends = false } = {}) {
      writeHeld();
      const rows = (fromFriends ? nextOfFriends : nextPage).all(
        recipient,
        n,
        Math.min(mostBytes, MAX_MAILBOX_PAGE_BYTES),
      );
      const page = rows.map(({ wake, sender, ...item }): MailboxItem => {
        return { ...item, wake: wake === null ? undefined : { sender, ...JSON.parse(wake) } };
      });
      take(page, page.length ? undefined : fromFriends ? lastN : n);
    },

    removeEnvelopes(recipient, deliveries) {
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
        // Remembers when the gateway accepted this envelope, although the recipient already has it. If its sender sends it again, the
        // message keeps its place in the conversation, and an edit does not count as made after the time limit for edits.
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
    // Always true: there is no other gateway that could have stored an envelope in between.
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

/**
 * What the gateway needs to know to send a push notification, as JSON text. It is the same for nearly all envelopes, so it is not encoded
 * each time.
 */
const PRECOMPUTED_JSON_OF_USUAL_PUSH_DETAILS = '{"tellSender":true}';
const wakeText = ({ sender: _, ...wake }: Wake) =>
  wake.tellSender && !wake.group && !wake.call && !wake.isRequest
    ? PRECOMPUTED_JSON_OF_USUAL_PUSH_DETAILS
    : JSON.stringify(wake);
