/** Counts how many envelopes and bytes are in each mailbox, and decides which envelopes are removed when a mailbox is full. */
import type { Did } from '../../src/foundation/records';
import type { Clock } from '../clock';
import type { Settings } from '../settings';
import type { Sqlite } from '../store/sqlite/sqliteStore';

/**
 * How many envelopes and bytes are in one mailbox. `quiet` is the number of envelopes that cause no notification, such as signals and
 * pieces of files. `strange` is the number of envelopes from strangers, see `isStrange`.
 */
export type Box = {
  count: number;
  bytes: number;
  quiet: number;
  strange: number;
  /**
   * Whether the owner of this mailbox has ever connected. Undefined until it is looked up, which happens only if the mailbox has many
   * envelopes.
   */
  isKnown?: boolean;
  /** When this mailbox was last searched for expired envelopes. */
  searchedAt?: number;
};
type Row = { letter: number; size: number };

/** Functions by which the rules for full mailboxes read the database. Each is only called when its result is needed. */
export type MailFacts = {
  box(recipient: Did): Box;
  expired(recipient: Did, at: number): Row[];
  /**
   * Returns the envelopes that cause no notification, in the order in which they may be removed: pieces of files first, then signals, the
   * oldest first.
   */
  quiet(recipient: Did): Row[];
  /** Returns the envelopes from strangers in the order in which they may be removed: the newest first. */
  strange(recipient: Did): Row[];
  /** Whether the recipient has the sender in their list of friends. */
  isFriend(sender: Did, recipient: Did): boolean;
  /**
   * Whether the owner of the mailbox has ever connected to a gateway: they are connected now, or have published keys, as apps do after a
   * login.
   */
  isKnown(recipient: Did): boolean;
};

/**
 * An envelope that causes no notification is either a signal or a piece of a file. If it is larger than this, it is a piece of a file.
 * These are removed first, because a piece is worthless without the others.
 */
export const SILENT_ENVELOPE_IS_FILE_PIECE_ABOVE_BYTES = 32_768;
/**
 * At most this many envelopes of one kind, such as signals, are removed from a full mailbox to make space for a new envelope. Without this
 * limit, a sender who writes to hundreds of full mailboxes would make the database read a million rows, and other senders would have to
 * wait.
 */
export const MAX_ENVELOPES_PER_KIND_REMOVED_FROM_FULL_MAILBOX = 500;
/**
 * How many envelopes can wait for a person who has never connected. Sometimes this is a friend who created an account while offline.
 * Mostly, nobody has this DID.
 */
export const MAX_ENVELOPES_FOR_NEVER_CONNECTED_PERSON = 200;
/**
 * While less than this share of a mailbox is in use, there is enough space for everybody. So the gateway does not look up whether a new
 * envelope is from a stranger.
 */
export const NO_STRANGER_CHECK_BELOW_USED_MAILBOX_SHARE = 0.05;
/**
 * Important signals, such as keys, are stored until a mailbox is filled to this multiple of its usual limit. Without them, other messages
 * could not be read correctly.
 */
const MAILBOX_LIMIT_FACTOR_FOR_IMPORTANT_SIGNALS = 1.05;
export const maxShareFor = ({ isService }: { isService?: boolean }): number =>
  isService ? MAILBOX_LIMIT_FACTOR_FOR_IMPORTANT_SIGNALS : 1;
const SEARCH_EACH_MAILBOX_FOR_EXPIRED_ENVELOPES_AT_MOST_EVERY_MS = 1_000;

export function factsFrom(sqlite: Sqlite): Omit<MailFacts, 'isKnown'> & { hasKeys(did: Did): boolean } {
  const sum = sqlite.read<Box>(`
    SELECT count(*) AS count, total(size) AS bytes, total(quiet) AS quiet, total(strange) AS strange
    FROM mail WHERE recipient = ?`);
  const expired = sqlite.read<Row>('SELECT letter, size FROM mail WHERE recipient = ? AND expires_at <= ?');
  const quiet = sqlite.read<Row>(`
    SELECT letter, size FROM mail WHERE recipient = ? AND quiet = 1 ORDER BY size > ${SILENT_ENVELOPE_IS_FILE_PIECE_ABOVE_BYTES} DESC, letter
    LIMIT ${MAX_ENVELOPES_PER_KIND_REMOVED_FROM_FULL_MAILBOX}`);
  const strange = sqlite.read<Row>(
    `SELECT letter, size FROM mail WHERE recipient = ? AND strange = 1 ORDER BY letter DESC LIMIT ${MAX_ENVELOPES_PER_KIND_REMOVED_FROM_FULL_MAILBOX}`,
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
  /** Writes envelopes that are only in memory to the database, so that its queries find them. */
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
    if (box.count >= MAX_ENVELOPES_FOR_NEVER_CONNECTED_PERSON) box.isKnown ||= facts.isKnown(recipient);
    const most = box.isKnown === false ? MAX_ENVELOPES_FOR_NEVER_CONNECTED_PERSON : settings.mailboxCount;
    return box.count + 1 <= most * share && box.bytes + size <= settings.mailboxBytes * share;
  }

  /**
   * Returns the expired envelopes in a mailbox. Searches each mailbox at most once a second, because a flood of envelopes to a full one
   * would otherwise cause a search for each of them.
   */
  function expired(recipient: Did): number[] {
    const box = boxOf(recipient);
    if (Math.abs(clock.now() - (box.searchedAt ?? 0)) < SEARCH_EACH_MAILBOX_FOR_EXPIRED_ENVELOPES_AT_MOST_EVERY_MS)
      return [];
    box.searchedAt = clock.now();
    return facts.expired(recipient, clock.earliest()).map(({ letter }) => letter);
  }

  /** Whether older envelopes may be removed from a full mailbox to make space for this one. */
  const mayReplace = (sender: Did, recipient: Did, quiet: boolean) =>
    boxOf(recipient).quiet > 0 || (!quiet && isFriend(sender, recipient));

  /**
   * Chooses which envelopes are removed from a full mailbox to make space for a new one. Signals and pieces of files must never replace
   * messages, and a flood from strangers must not keep out messages from friends. Frees a twentieth of the mailbox, so that the next
   * envelopes need no search.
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
    /** Forgets how many envelopes are in each mailbox. The envelopes of a mailbox are counted again when a new one arrives for it. */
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
     * Whether an envelope is from a stranger. In a mailbox with few envelopes, this does not matter, and the answer is always no. So nearly
     * all queries about friends are avoided.
     */
    isStrange: (sender: Did, recipient: Did, size: number) =>
      !hasRoom(recipient, size, NO_STRANGER_CHECK_BELOW_USED_MAILBOX_SHARE) && !isFriend(sender, recipient),

    /** Removes envelopes from a full mailbox to make space for a new one. Returns how many were removed that had not expired. */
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
