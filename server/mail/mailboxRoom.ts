/** How much waits for each person, and which letters give way when that is too much. */
import type { Did } from '../../src/foundation/records';
import type { Settings } from '../settings';
import type { Sockets } from '../sockets';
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

/** Above this size a quiet envelope is a piece of a file, worthless without the others. */
const FILE_PIECE_BYTES = 32_768;
/** For somebody who never was here: perhaps a friend who signed up without a network, more often nobody at all. */
const MOST_FOR_UNKNOWN = 200;
const SEARCH_PAUSE_MS = 1_000;

type Deps = { sqlite: Sqlite; settings: Settings; sockets(): Pick<Sockets, 'isOnline'>; now(): number };

export function createMailboxRoom({ sqlite, settings, sockets, now }: Deps) {
  const sum = sqlite.read<Box>(`
    SELECT count(*) AS count, total(size) AS bytes, total(quiet) AS quiet, total(strange) AS strange
    FROM mail WHERE recipient = ?`);
  const expiredMail = sqlite.read<Row>('SELECT letter FROM mail WHERE recipient = ? AND expires_at <= ?');
  const quietMail = sqlite.read<Row>(`
    SELECT letter, size FROM mail WHERE recipient = ? AND quiet = 1 ORDER BY size > ${FILE_PIECE_BYTES} DESC, letter`);
  const strangeMail = sqlite.read<Row>(
    'SELECT letter, size FROM mail WHERE recipient = ? AND strange = 1 ORDER BY letter DESC',
  );
  const friendship = sqlite.read('SELECT 1 FROM visible WHERE did = ? AND viewer = ?');
  const keys = sqlite.read('SELECT 1 FROM bundles WHERE did = ?');
  const boxes = new Map<Did, Box>();

  function boxOf(recipient: Did): Box {
    let box = boxes.get(recipient);
    if (!box) {
      box = sum.one(recipient)!;
      boxes.set(recipient, box);
    }
    return box;
  }

  function hasRoom(recipient: Did, size: number, share = 1, box = boxOf(recipient)): boolean {
    if (box.count >= MOST_FOR_UNKNOWN)
      box.isKnown ||= sockets().isOnline(recipient) || keys.one(recipient) !== undefined;
    const most = box.isKnown === false ? MOST_FOR_UNKNOWN : settings.mailboxCount;
    return box.count + 1 <= most * share && box.bytes + size <= settings.mailboxBytes * share;
  }

  /** Whom the recipient lets see them. */
  const isFriend = (sender: Did, recipient: Did) => friendship.one(recipient, sender) !== undefined;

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
      !hasRoom(recipient, size, 0.05) && !isFriend(sender, recipient),

    /** At most once a second: a flood into a full mailbox would otherwise have it searched for every letter. */
    expired(recipient: Did): number[] {
      const box = boxOf(recipient);
      if (Math.abs(now() - (box.searchedAt ?? 0)) < SEARCH_PAUSE_MS) return [];
      box.searchedAt = now();
      return expiredMail.all(recipient, now()).map(({ letter }) => letter);
    },

    /** Whether anything may have to go for this letter. */
    mayReplace: (sender: Did, recipient: Did, quiet: boolean) =>
      boxOf(recipient).quiet > 0 || (!quiet && isFriend(sender, recipient)),

    /**
     * Receipts, signals and pieces of files must never push out what people wrote to each other, nor a flood from strangers
     * keep out the friends. A twentieth of the room is freed at once, so that a flood does not search for every single envelope.
     */
    givingWay(sender: Did, recipient: Did, size: number, quiet: boolean): number[] {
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
      if (rest.quiet) drop(quietMail.all(recipient));
      if (!quiet && rest.strange && !hasRoom(recipient, size, 1, rest) && isFriend(sender, recipient))
        drop(strangeMail.all(recipient));
      return going;
    },
  };
}
export type MailboxRoom = ReturnType<typeof createMailboxRoom>;
