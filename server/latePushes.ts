/**
 * Phones whose push service took nothing when somebody wrote to them. They are woken once it does: friends first, for each conversation
 * once, and only while there is something that they have not read. They lie in the database, since an outage may be long, and this
 * gateway may end before it does.
 */
import type { Did } from '../src/foundation/records';
import type { Allowances } from './allowances';
import type { Chores } from './chores';
import type { Clock } from './clock';
import type { Disk } from './disk';
import type { Mailbox } from './mail/mailbox';
import type { Outcome } from './pushQueue';
import type { Sockets } from './sockets';
import type { Store, Value } from './store/store';
import { storedLimits } from './storedLimits';

/**
 * `phone` is a hash of its endpoint at `host`. `thread` and `letter`: the conversation, and the last letter of it. `wake`: what the push says.
 * `sender`: who wrote the first letter that waits, for whom the entry counts.
 */
export type LatePush = {
  did: Did;
  sender: Did;
  phone: string;
  host: string;
  thread: string;
  wake: string;
  letter: number;
  isFriend: boolean;
};
type Place = Pick<LatePush, 'did' | 'phone' | 'thread'>;
type Row = Omit<LatePush, 'isFriend'> & { is_friend: number; tries: number };

/** When one phone alone is refused, the pauses grow, and after a day nobody tries any more. */
const FIRST_MS = 3_000;
const LONGEST_MS = 300_000;
const MOST_TRIES = 300;
/** When the database has just come back, all that was written meanwhile comes within this time. */
export const RETURNING_MS = 10_000;
const WAITS = { away: 0, refused: FIRST_MS, returning: RETURNING_MS };
/** Whoever has one in hand for longer has ended. */
const IN_HAND_MS = 180_000;
const MOST_IN_HAND = 500;
/** Of these nobody knows yet whether their service takes any. */
const MOST_UNSURE = 20;
/** Strangers who have written to one person. */
const MOST_OF_ONE = 100;
/** What other gateways have left is looked for so often. */
const LOOK_MS = 30_000;
const ROW_BYTES = storedLimits.late_pushes.bytes;

type Deps = {
  store: Pick<Store, 'query'>;
  mailbox: Pick<Mailbox, 'areUnread'>;
  disk: Pick<Disk, 'hasRoomFor'>;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  chores: Chores;
  clock: Pick<Clock, 'now' | 'earliest'>;
  sockets(): Pick<Sockets, 'isOnline'>;
  /** The wake ids of older ones are gone. */
  lifetimeMs(): number;
  roomAt(host: string): number;
  /** Undefined when the phone is no longer theirs. */
  post(push: LatePush): Promise<Outcome | undefined>;
  report(event: string, error: unknown): void;
};

export function createLatePushes(deps: Deps) {
  const { mailbox, disk, allowances, chores, clock, sockets, lifetimeMs, roomAt, post, report } = deps;
  const { query } = deps.store;
  const { now } = clock;
  /** Where somebody waits. */
  let hosts = new Set<string>();
  /** They were connected at the last look. */
  const seen = new Set<string>();
  const inHand = { sure: new Set<string>(), unsure: new Set<string>() };

  /** The database subtracts their bytes from what their senders have stored, by a trigger. */
  async function removeWhere(which: string, ...values: Value[]): Promise<number> {
    const gone = await query<{ sender: Did }>(`DELETE FROM late_pushes WHERE ${which} RETURNING sender`, ...values);
    for (const { sender } of gone) allowances.use(sender, -ROW_BYTES, true);
    return gone.length;
  }

  /** Unless another letter has come meanwhile. */
  const remove = ({ did, phone, thread, letter }: Place & Pick<LatePush, 'letter'>) =>
    removeWhere('did = ? AND phone = ? AND thread = ? AND letter = ?', did, phone, thread, letter);

  async function wake({ is_friend, tries, ...push }: Row) {
    const outcome = await post({ ...push, isFriend: is_friend === 1 });
    if (outcome === 'away' || (outcome === 'refused' && tries < MOST_TRIES)) return putOff(push, outcome, tries);
    return (await remove(push)) || putOff(push, 'away', tries);
  }

  const putOff = (push: Place, outcome: 'refused' | 'away', tries: number) =>
    query(
      'UPDATE late_pushes SET next_at = ?, tries = ? WHERE did = ? AND phone = ? AND thread = ?',
      now() + (outcome === 'away' ? 0 : Math.min(LONGEST_MS, FIRST_MS * 4 ** tries)),
      outcome === 'away' ? tries : tries + 1,
      push.did,
      push.phone,
      push.thread,
    );

  async function seeTo(row: Row, name: string, isUnread: boolean) {
    const wasHere = seen.delete(name);
    if (!isUnread) return remove(row);
    // Whoever is here may just be reading it, or have left a page open that takes nothing.
    if (wasHere || !sockets().isOnline(row.did)) return wake(row);
    seen.add(name);
    return putOff(row, 'refused', 1);
  }

  async function wakeSome(host: string, most: number, kind: keyof typeof inHand) {
    // A pause that is longer than any was noted by a clock that has been set back since.
    const isDue = 'NOT (next_at > ? AND next_at <= ?)';
    const [from, to] = [now(), now() + LONGEST_MS];
    const rows = await query<Row>(
      `UPDATE late_pushes SET next_at = ? WHERE host = ? AND ${isDue} AND (did, phone, thread) IN (
         SELECT did, phone, thread FROM late_pushes WHERE host = ? AND ${isDue} ORDER BY is_friend DESC, next_at LIMIT ?
       ) RETURNING did, sender, phone, host, thread, wake, letter, is_friend, tries`,
      now() + IN_HAND_MS,
      host,
      from,
      to,
      host,
      from,
      to,
      most,
    );
    if (!rows.length) return;
    const areUnread = await mailbox.areUnread(rows.map(({ did, letter }) => [did, letter]));
    for (const [i, row] of rows.entries()) {
      const name = [row.did, row.phone, row.thread].join(' ');
      if (inHand.sure.has(name) || inHand.unsure.has(name)) continue;
      inHand[kind].add(name);
      seeTo(row, name, areUnread[i]!)
        .catch((error) => report('a phone could not be woken', error))
        .finally(() => inHand[kind].delete(name));
    }
  }

  chores.every(1_000, async () => {
    // In turns.
    for (const host of [...hosts]) {
      const room = roomAt(host);
      const kind = room > 1 ? 'sure' : 'unsure';
      const most = Math.min(room, kind === 'sure' ? MOST_IN_HAND - inHand.sure.size : MOST_UNSURE - inHand.unsure.size);
      if (most <= 0) continue;
      hosts.delete(host);
      hosts.add(host);
      await wakeSome(host, most, kind);
    }
  });
  const look = async () => {
    const rows = await query<{ host: string }>('SELECT DISTINCT host FROM late_pushes');
    hosts = new Set(rows.map(({ host }) => host));
  };
  chores.every(LOOK_MS, look);
  chores.every(LOOK_MS, () =>
    removeWhere(
      '(did, phone, thread) IN (SELECT did, phone, thread FROM late_pushes WHERE since <= ? ORDER BY since LIMIT 5000)',
      clock.earliest() - lifetimeMs(),
    ),
  );

  return {
    look,
    /** Resolves when it is stored, or when its sender has no room left: then nobody wakes this phone for the letter. */
    async add({ did, sender, phone, host, thread, wake, letter, isFriend }: LatePush, why: keyof typeof WAITS) {
      if (!disk.hasRoomFor('mail') || !allowances.hasRoom(sender, ROW_BYTES)) return;
      // Before anything is written: many at once would all find the same room. The next look at the sum corrects it where no entry is new.
      allowances.use(sender, ROW_BYTES, true);
      await query(
        `INSERT INTO late_pushes (did, phone, host, thread, wake, letter, is_friend, tries, next_at, since, sender)
         SELECT CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS BIGINT), CAST(? AS INTEGER), 0,
           CAST(? AS BIGINT), CAST(? AS BIGINT), CAST(? AS TEXT)
         WHERE ? = 1 OR (SELECT count(*) FROM late_pushes WHERE did = ?) < ${MOST_OF_ONE}
         ON CONFLICT (did, phone, thread) DO UPDATE
         SET wake = excluded.wake, letter = excluded.letter, is_friend = late_pushes.is_friend | excluded.is_friend`,
        did,
        phone,
        host,
        thread,
        wake,
        letter,
        Number(isFriend),
        now() + WAITS[why],
        now(),
        sender,
        Number(isFriend),
        did,
      );
      hosts.add(host);
    },
    /** False unless this phone has still to hear of the conversation. Then it does so next, and once. */
    async join({ did, phone, host, thread, wake, letter }: LatePush): Promise<boolean> {
      if (!hosts.has(host)) return false;
      const rows = await query(
        `UPDATE late_pushes SET wake = ?, letter = ?, next_at = 0
         WHERE did = ? AND phone = ? AND thread = ? RETURNING did`,
        wake,
        letter,
        did,
        phone,
        thread,
      );
      return rows.length > 0;
    },
  };
}
