/** Counts how much is in each mailbox, and decides which envelopes are removed when it is full. */
import type { Did } from '../../src/foundation/records';
import type { Clock } from '../clock';
import type { Settings } from '../settings';
import type { Sqlite } from '../store/sqlite/sqliteStore';

/**
 * How much is in one mailbox. `quiet` counts signals and pieces of files that notify nobody, and `strange` counts envelopes from strangers,
 * see `isStrange`.
 */
export type Box = {
  count: number;
  bytes: number;
  quiet: number;
  strange: number;
  /** Whether the owner of the mailbox has ever connected. Only looked up when this matters. */
  isKnown?: boolean;
  /** When the mailbox was last searched for expired envelopes. */
  searchedAt?: number;
};
type Row = { letter: number; size: number };

/** What the rules for full mailboxes need from the database. Each question is only asked when its answer matters. */
export type MailFacts = {
  box(recipient: Did): Box;
  expired(recipient: Did, at: number): Row[];
  /** Returns the envelopes that notify nobody: pieces of files first, then the others, oldest first. */
  quiet(recipient: Did): Row[];
  /** Returns the envelopes from strangers, newest first. */
  strange(recipient: Did): Row[];
  /** Whether the recipient has the sender as a friend. */
  isFriend(sender: Did, recipient: Did): boolean;
  /** Whether the recipient has ever connected. */
  isKnown(recipient: Did): boolean;
};

/** An envelope that notifies nobody and is larger than this is a piece of a file, which is worthless without the other pieces. */
export const MIN_FILE_PIECE_BYTES = 32_768;
/**
 * The most envelopes of one kind that are removed from a mailbox at once. Without a limit, somebody who writes to hundreds of full
 * mailboxes would cause a million rows to be read, and others would wait meanwhile.
 */
export const MAX_ENVELOPES_REMOVED_AT_ONCE = 500;
/**
 * The most envelopes that wait for a person who has never connected. This may be a friend who signed up without a network, but mostly the
 * DID belongs to nobody.
 */
export const MAX_ENVELOPES_FOR_UNKNOWN_PERSON = 200;
/** Until this share of a mailbox is in use, the gateway does not look up which envelopes are from strangers. */
export const MIN_FILL_FOR_STRANGER_CHECK = 0.05;
/** Important signals, such as keys, may fill a mailbox up to this share, because other messages are read wrongly without them. */
const MAILBOX_LIMIT_FACTOR_FOR_IMPORTANT_SIGNALS = 1.05;
export const maxShareFor = ({ isService }: { isService?: boolean }): number =>
  isService ? MAILBOX_LIMIT_FACTOR_FOR_IMPORTANT_SIGNALS : 1;
const MIN_INTERVAL_BETWEEN_SEARCHES_FOR_EXPIRED_ENVELOPES_MS = 1_000;

export function factsFrom(sqlite: Sqlite): Omit<MailFacts, 'isKnown'> & { hasKeys(did: Did): boolean } {
  const sum = sqlite.read<Box>(`
    SELECT count(*) AS count, total(size) AS bytes, total(quiet) AS quiet, total(strange) AS strange
    FROM mail WHERE recipient = ?`);
  const expired = sqlite.read<Row>('SELECT letter, size FROM mail WHERE recipient = ? AND expires_at <= ?');
  const quiet = sqlite.read<Row>(`
    SELECT letter, size FROM mail WHERE recipient = ? AND quiet = 1 ORDER BY size > ${MIN_FILE_PIECE_BYTES} DESC, letter
    LIMIT ${MAX_ENVELOPES_REMOVED_AT_ONCE}`);
  const strange = sqlite.read<Row>(
    `SELECT letter, size FROM mail WHERE recipient = ? AND strange = 1 ORDER BY letter DESC LIMIT ${MAX_ENVELOPES_REMOVED_AT_ONCE}`,
  );
  const friendship = sqlite.read('SELECT 1 FROM friends WHERE did = ? AND friend = ?');
  const keys = sqlite.read('SELECT 1 FROM bundles WHERE did = ?');
  return {
    box: (recipient) => sum.one(recipient)!,
    expired: expired.all,
    quiet: quiet.all,
    strange: strange.all,
    isFriend: (sender, recipient) => friendship.one(recipient, sender) !== undefined,
    hasKeys: (did) => keys.one(did) !== undefined,
  };
}

type Deps = {
  facts: MailFacts;
  settings: Settings;
  clock: Pick<Clock, 'now' | 'earliest'>;
  remove(recipient: Did, numbers: readonly number[]): void;
  /** Writes envelopes that are only in memory, so that the queries find them. */
  writeHeld?(): void;
};

export function createMailboxRoom({ facts, settings, clock, remove, writeHeld }: Deps) {
  const { isFriend } = facts;
  const boxes = new Map<Did, Box>();

  function boxOf(recipient: Did): Box {
    let box = boxes.get(recipient);
    if (!box) {
      box = facts.box(recipient);
      boxes.set(recipient, box);
    }
    return box;
  }

  function hasRoom(recipient: Did, size: number, share = 1, box = boxOf(recipient)): boolean {
    if (box.count >= MAX_ENVELOPES_FOR_UNKNOWN_PERSON) box.isKnown ||= facts.isKnown(recipient);
    const most = box.isKnown === false ? MAX_ENVELOPES_FOR_UNKNOWN_PERSON : settings.mailboxCount;
    return box.count + 1 <= most * share && box.bytes + size <= settings.mailboxBytes * share;
  }

  /** Searches a mailbox at most once a second. Otherwise a flood into a full mailbox would cause a search for every envelope. */
  function expired(recipient: Did): number[] {
    const box = boxOf(recipient);
    if (Math.abs(clock.now() - (box.searchedAt ?? 0)) < MIN_INTERVAL_BETWEEN_SEARCHES_FOR_EXPIRED_ENVELOPES_MS)
      return [];
    box.searchedAt = clock.now();
    return facts.expired(recipient, clock.earliest()).map(({ letter }) => letter);
  }

  /** Whether other envelopes may be removed from a full mailbox for this one. */
  const mayReplace = (sender: Did, recipient: Did, quiet: boolean) =>
    boxOf(recipient).quiet > 0 || (!quiet && isFriend(sender, recipient));

  /**
   * Chooses the envelopes that are removed for a new one. Signals and pieces of files must never push out messages, and a flood from
   * strangers must not keep out friends. A twentieth of the mailbox is freed at once, so that a flood does not cause a search for every
   * envelope.
   */
  function chooseRemoved(sender: Did, recipient: Did, size: number, quiet: boolean): number[] {
    const rest = { ...boxOf(recipient) };
    const going: number[] = [];
    const drop = (rows: Row[]) => {
      for (const row of rows) {
        if (hasRoom(recipient, size, 0.95, rest)) return;
        rest.count--;
        rest.bytes -= row.size;
        going.push(row.letter);
      }
    };
    if (rest.quiet) drop(facts.quiet(recipient));
    if (!quiet && rest.strange && !hasRoom(recipient, size, 1, rest) && isFriend(sender, recipient))
      drop(facts.strange(recipient));
    return going;
  }

  return {
    boxOf,
    hasRoom,
    boxCount: () => boxes.size,
    /** Forgets how much is in each mailbox. It is counted again when somebody writes to its owner. */
    forgetCounts: () => boxes.clear(),

    forget(recipient: Did, { size, quiet, strange }: { size: number; quiet: number; strange: number }) {
      const box = boxes.get(recipient);
      if (!box) return;
      box.count--;
      box.bytes -= size;
      box.quiet -= quiet;
      box.strange -= strange;
    },

    /**
     * Whether an envelope counts as one from a stranger. The database is only asked about mailboxes with many envelopes, which avoids
     * nearly all of these queries.
     */
    isStrange: (sender: Did, recipient: Did, size: number) =>
      !hasRoom(recipient, size, MIN_FILL_FOR_STRANGER_CHECK) && !isFriend(sender, recipient),

    /** Removes envelopes for a new one. Returns how many of them had not expired. */
    makeRoom(sender: Did, recipient: Did, size: number, quiet: boolean): number {
      remove(recipient, expired(recipient));
      if (hasRoom(recipient, size) || !mayReplace(sender, recipient, quiet)) return 0;
      writeHeld?.();
      const dropped = chooseRemoved(sender, recipient, size, quiet);
      remove(recipient, dropped);
      return dropped.length;
    },
  };
}
