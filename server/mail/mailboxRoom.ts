/** How much waits for each person, and which letters give way when that is too much. */
import type { Did } from '../../src/foundation/records';
import type { Clock } from '../clock';
import type { Settings } from '../settings';
import type { Sqlite } from '../store/sqlite/sqliteStore';

/** What waits for one person. `strange` counts what strangers wrote, see `isStrange`. */
export type Box = {
  count: number;
  bytes: number;
  quiet: number;
  strange: number;
  /** Has been here. Asked for when it matters. */
  isKnown?: boolean;
  /** When it was last searched for expired letters. */
  searchedAt?: number;
};
type Row = { letter: number; size: number };

/** What the rules ask the database, which is never asked for nothing. */
export type MailFacts = {
  box(recipient: Did): Box;
  expired(recipient: Did, at: number): Row[];
  /** Pieces of files first, then the oldest. */
  quiet(recipient: Did): Row[];
  /** The newest first. */
  strange(recipient: Did): Row[];
  /** As the recipient says. */
  isFriend(sender: Did, recipient: Did): boolean;
  /** Whether they have been here. */
  isKnown(recipient: Did): boolean;
};

/** Above this size a quiet envelope is a piece of a file, worthless without the others. */
export const FILE_PIECE_BYTES = 32_768;
/**
 * So many letters of each kind may give way in one mailbox at once, which makes room for as many. Without a limit, somebody who writes to
 * hundreds of full mailboxes would have a million rows read, and others wait meanwhile.
 */
export const MOST_GIVING_WAY = 500;
/**
 * So many letters wait for somebody who never was here: perhaps a friend who signed up without a network, more often
 * nobody at all.
 */
export const MOST_FOR_UNKNOWN = 200;
/** Until so much of a box is taken, nobody asks whose letters these are. */
export const STRANGE_SHARE = 0.05;
/** What is held for letters without which others are read wrongly, when a mailbox is full of those. */
const SERVICE_SHARE = 1.05;
export const shareFor = ({ isService }: { isService?: boolean }): number => (isService ? SERVICE_SHARE : 1);
const SEARCH_PAUSE_MS = 1_000;

export function factsFrom(sqlite: Sqlite): Omit<MailFacts, 'isKnown'> & { hasKeys(did: Did): boolean } {
  const sum = sqlite.read<Box>(`
    SELECT count(*) AS count, total(size) AS bytes, total(quiet) AS quiet, total(strange) AS strange
    FROM mail WHERE recipient = ?`);
  const expired = sqlite.read<Row>('SELECT letter, size FROM mail WHERE recipient = ? AND expires_at <= ?');
  const quiet = sqlite.read<Row>(`
    SELECT letter, size FROM mail WHERE recipient = ? AND quiet = 1 ORDER BY size > ${FILE_PIECE_BYTES} DESC, letter
    LIMIT ${MOST_GIVING_WAY}`);
  const strange = sqlite.read<Row>(
    `SELECT letter, size FROM mail WHERE recipient = ? AND strange = 1 ORDER BY letter DESC LIMIT ${MOST_GIVING_WAY}`,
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
  /** These letters go. */
  remove(recipient: Did, letters: readonly number[]): void;
  /** What is only held in memory so far has to be found, too. */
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
    if (box.count >= MOST_FOR_UNKNOWN) box.isKnown ||= facts.isKnown(recipient);
    const most = box.isKnown === false ? MOST_FOR_UNKNOWN : settings.mailboxCount;
    return box.count + 1 <= most * share && box.bytes + size <= settings.mailboxBytes * share;
  }

  /** At most once a second: a flood into a full mailbox would otherwise have it searched for every letter. */
  function expired(recipient: Did): number[] {
    const box = boxOf(recipient);
    if (Math.abs(clock.now() - (box.searchedAt ?? 0)) < SEARCH_PAUSE_MS) return [];
    box.searchedAt = clock.now();
    return facts.expired(recipient, clock.earliest()).map(({ letter }) => letter);
  }

  /** Whether anything may have to go for this letter. */
  const mayReplace = (sender: Did, recipient: Did, quiet: boolean) =>
    boxOf(recipient).quiet > 0 || (!quiet && isFriend(sender, recipient));

  /**
   * Receipts, signals and pieces of files must never push out what people wrote to each other, nor a flood from strangers
   * keep out the friends. A twentieth of the room is freed at once, so that a flood does not search for every single envelope.
   */
  function givingWay(sender: Did, recipient: Did, size: number, quiet: boolean): number[] {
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
    /** They are counted again when somebody writes to them. */
    countAgain: () => boxes.clear(),

    forget(recipient: Did, { size, quiet, strange }: { size: number; quiet: number; strange: number }) {
      const box = boxes.get(recipient);
      if (!box) return;
      box.count--;
      box.bytes -= size;
      box.quiet -= quiet;
      box.strange -= strange;
    },

    /** Only asked while many letters wait, which spares nearly all of them the question: whoever fills a mailbox is found. */
    isStrange: (sender: Did, recipient: Did, size: number) =>
      !hasRoom(recipient, size, STRANGE_SHARE) && !isFriend(sender, recipient),

    /** Answers how many letters had to go. */
    makeRoom(sender: Did, recipient: Did, size: number, quiet: boolean): number {
      remove(recipient, expired(recipient));
      if (hasRoom(recipient, size) || !mayReplace(sender, recipient, quiet)) return 0;
      writeHeld?.();
      const dropped = givingWay(sender, recipient, size, quiet);
      remove(recipient, dropped);
      return dropped.length;
    },
  };
}
