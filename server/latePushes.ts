/**
 * Delayed pushes: push notifications that a push service did not accept at first, and those from the first seconds after an outage of the
 * database. They are sent as soon as possible, beginning with those about messages from friends, once for each conversation, and only if it
 * has unread messages. They wait in the database, because an outage may last for days, and the gateway may be restarted meanwhile.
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
 * A push notification that waits to be sent later. `phone` is a hash of the phone's address at the push service `host`. `thread` is the
 * conversation, and `letter` the number of its last envelope in the mailbox. `wake` is the id in the push, by which the phone asks for the
 * conversation. `sender` is the person who wrote the first of the unread messages; the push uses up storage space of this person.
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

/**
 * If a push service refuses the push notifications to one phone but accepts others, the gateway waits longer after each refusal, up to five
 * minutes. After 300 retries, which is about a day, it gives up.
 */
const MIN_RETRY_PAUSE_AFTER_REFUSED_PUSH_MS = 3_000;
const MAX_RETRY_PAUSE_AFTER_REFUSED_PUSH_MS = 300_000;
const MAX_RETRIES_PER_REFUSED_PUSH_NOTIFICATION = 300;
/**
 * After an outage of the database, apps need at most this long to send the messages that were written during the outage. Their push
 * notifications are collected until then.
 */
export const COLLECT_PUSHES_AFTER_DATABASE_OUTAGE_FOR_MS = 10_000;
/**
 * How long a delayed push notification waits first. `away`: its push service accepts none at the moment. `refused`: the service has refused
 * this one. `returning`: the database was just out of order.
 */
const PAUSE_BEFORE_DELAYED_PUSH_AFTER_OUTAGE_OR_REFUSAL_MS = {
  away: 0,
  refused: MIN_RETRY_PAUSE_AFTER_REFUSED_PUSH_MS,
  returning: COLLECT_PUSHES_AFTER_DATABASE_OUTAGE_FOR_MS,
};
/**
 * For this time after a gateway has begun to send a delayed push notification, no other gateway sends it. If it still waits in the database
 * after that, the first gateway must have crashed.
 */
const DELAYED_PUSH_LOCK_TIMEOUT_MS = 180_000;
const MAX_PARALLEL_DELAYED_PUSHES_TO_WORKING_SERVICES = 500;
/**
 * How many delayed push notifications are sent at the same time to push services of which the gateway does not know whether they work at
 * the moment.
 */
const MAX_PARALLEL_DELAYED_PUSHES_TO_POSSIBLY_DOWN_SERVICES = 20;
/** While so many delayed push notifications wait for one person, no further ones about messages from strangers are stored. */
const DELAYED_PUSHES_PER_RECIPIENT_UNTIL_STRANGERS_ARE_REFUSED = 100;
/**
 * How often a gateway looks in the database for delayed push notifications that other gateways have stored there, and deletes those that
 * are too old.
 */
const LOOK_FOR_DELAYED_PUSHES_OF_OTHER_GATEWAYS_INTERVAL_MS = 30_000;
const STORAGE_BYTES_PER_DELAYED_PUSH = storedLimits.late_pushes.bytes;

type Deps = {
  store: Pick<Store, 'query'>;
  mailbox: Pick<Mailbox, 'areUnread'>;
  disk: Pick<Disk, 'hasRoomFor'>;
  allowances: Pick<Allowances, 'hasRoom' | 'use'>;
  chores: Chores;
  clock: Pick<Clock, 'now' | 'earliest'>;
  sockets(): Pick<Sockets, 'isOnline'>;
  /** How long a delayed push notification is kept. After this time, the phone can no longer find out to which conversation it belongs. */
  lifetimeMs(): number;
  roomAt(host: string): number;
  /** Sends a delayed push notification. Resolves to undefined if the phone no longer belongs to this person. */
  post(push: LatePush): Promise<Outcome | undefined>;
  report(event: string, error: unknown): void;
};

export function createLatePushes(deps: Deps) {
  const { mailbox, disk, allowances, chores, clock, sockets, lifetimeMs, roomAt, post, report } = deps;
  const { query } = deps.store;
  const { now } = clock;
  /** The push services for which delayed push notifications are waiting. */
  let hosts = new Set<string>();
  /** Delayed push notifications that were not sent at the last attempt, because the person was connected. */
  const connectedBefore = new Set<string>();
  const inHand = { sure: new Set<string>(), unsure: new Set<string>() };

  /** Deletes delayed push notifications. Each one used up storage space of a sender. A trigger in the database gives this space back. */
  async function removeWhere(which: string, ...values: Value[]): Promise<number> {
    const gone = await query<{ sender: Did }>(`DELETE FROM late_pushes WHERE ${which} RETURNING sender`, ...values);
    for (const { sender } of gone) allowances.use(sender, -STORAGE_BYTES_PER_DELAYED_PUSH, true);
    return gone.length;
  }

  /**
   * Deletes a delayed push notification after it was sent or its message was read. If another message has arrived in the conversation
   * meanwhile, the push stays, because it is now about that message.
   */
  const remove = ({ did, phone, thread, letter }: Place & Pick<LatePush, 'letter'>) =>
    removeWhere('did = ? AND phone = ? AND thread = ? AND letter = ?', did, phone, thread, letter);

  async function wake({ is_friend, tries, ...push }: Row) {
    const outcome = await post({ ...push, isFriend: is_friend === 1 });
    if (outcome === 'away' || (outcome === 'refused' && tries < MAX_RETRIES_PER_REFUSED_PUSH_NOTIFICATION))
      return postpone(push, outcome, tries);
    return (await remove(push)) || postpone(push, 'away', tries);
  }

  const postpone = (push: Place, outcome: 'refused' | 'away', tries: number) =>
    query(
      'UPDATE late_pushes SET next_at = ?, tries = ? WHERE did = ? AND phone = ? AND thread = ?',
      now() +
        (outcome === 'away'
          ? 0
          : Math.min(MAX_RETRY_PAUSE_AFTER_REFUSED_PUSH_MS, MIN_RETRY_PAUSE_AFTER_REFUSED_PUSH_MS * 4 ** tries)),
      outcome === 'away' ? tries : tries + 1,
      push.did,
      push.phone,
      push.thread,
    );

  async function retryOrRemove(row: Row, name: string, isUnread: boolean) {
    const wasHere = connectedBefore.delete(name);
    if (!isUnread) return remove(row);
    // A connected person may just be reading the message, so the push notification waits once more. If the message is still unread after
    // that, the person's page is probably frozen, and the push is sent.
    if (wasHere || !sockets().isOnline(row.did)) return wake(row);
    connectedBefore.add(name);
    return postpone(row, 'refused', 1);
  }

  async function retryDuePushes(host: string, most: number, kind: keyof typeof inHand) {
    // If the next attempt seems to be further away than the longest pause, the clock was set back. Then the push notification is sent now,
    // too.
    const isDue = 'NOT (next_at > ? AND next_at <= ?)';
    const [from, to] = [now(), now() + MAX_RETRY_PAUSE_AFTER_REFUSED_PUSH_MS];
    const rows = await query<Row>(
      `UPDATE late_pushes SET next_at = ? WHERE host = ? AND ${isDue} AND (did, phone, thread) IN (
         SELECT did, phone, thread FROM late_pushes WHERE host = ? AND ${isDue} ORDER BY is_friend DESC, next_at LIMIT ?
       ) RETURNING did, sender, phone, host, thread, wake, letter, is_friend, tries`,
      now() + DELAYED_PUSH_LOCK_TIMEOUT_MS,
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
      retryOrRemove(row, name, areUnread[i]!)
        .catch((error) => report('a phone could not be woken', error))
        .finally(() => inHand[kind].delete(name));
    }
  }

  chores.every(1_000, async () => {
    // The push services take turns, so that the delayed push notifications of one do not delay those of another.
    for (const host of [...hosts]) {
      const room = roomAt(host);
      const kind = room > 1 ? 'sure' : 'unsure';
      const most = Math.min(
        room,
        kind === 'sure'
          ? MAX_PARALLEL_DELAYED_PUSHES_TO_WORKING_SERVICES - inHand.sure.size
          : MAX_PARALLEL_DELAYED_PUSHES_TO_POSSIBLY_DOWN_SERVICES - inHand.unsure.size,
      );
      if (most <= 0) continue;
      hosts.delete(host);
      hosts.add(host);
      await retryDuePushes(host, most, kind);
    }
  });
  const look = async () => {
    const rows = await query<{ host: string }>('SELECT DISTINCT host FROM late_pushes');
    hosts = new Set(rows.map(({ host }) => host));
  };
  chores.every(LOOK_FOR_DELAYED_PUSHES_OF_OTHER_GATEWAYS_INTERVAL_MS, look);
  chores.every(LOOK_FOR_DELAYED_PUSHES_OF_OTHER_GATEWAYS_INTERVAL_MS, () =>
    removeWhere(
      '(did, phone, thread) IN (SELECT did, phone, thread FROM late_pushes WHERE since <= ? ORDER BY since LIMIT 5000)',
      clock.earliest() - lifetimeMs(),
    ),
  );

  return {
    look,
    /**
     * Stores a push notification, so that it is sent later. If the sender has used up their storage space at the gateway, the push is
     * discarded, and this phone is not woken for the message.
     */
    async add(
      { did, sender, phone, host, thread, wake, letter, isFriend }: LatePush,
      why: keyof typeof PAUSE_BEFORE_DELAYED_PUSH_AFTER_OUTAGE_OR_REFUSAL_MS,
    ) {
      if (!disk.hasRoomFor('mail') || !allowances.hasRoom(sender, STORAGE_BYTES_PER_DELAYED_PUSH)) return;
      // Counts the storage space before the push notification is written. Otherwise, pushes that are stored at the same moment would all
      // count on the same free space. If the push only replaces a stored one, too much is counted, until the right number is read from the
      // database.
      allowances.use(sender, STORAGE_BYTES_PER_DELAYED_PUSH, true);
      await query(
        `INSERT INTO late_pushes (did, phone, host, thread, wake, letter, is_friend, tries, next_at, since, sender)
         SELECT CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS BIGINT), CAST(? AS INTEGER), 0,
           CAST(? AS BIGINT), CAST(? AS BIGINT), CAST(? AS TEXT)
         WHERE ? = 1 OR (SELECT count(*) FROM late_pushes WHERE did = ?) < ${DELAYED_PUSHES_PER_RECIPIENT_UNTIL_STRANGERS_ARE_REFUSED}
         ON CONFLICT (did, phone, thread) DO UPDATE
         SET wake = excluded.wake, letter = excluded.letter, is_friend = late_pushes.is_friend | excluded.is_friend`,
        did,
        phone,
        host,
        thread,
        wake,
        letter,
        Number(isFriend),
        now() + PAUSE_BEFORE_DELAYED_PUSH_AFTER_OUTAGE_OR_REFUSAL_MS[why],
        now(),
        sender,
        Number(isFriend),
        did,
      );
      hosts.add(host);
    },
    /**
     * If a delayed push notification for the same phone and conversation is already stored, changes it, so that it is about this message
     * and is sent next. Otherwise returns false.
     */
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
