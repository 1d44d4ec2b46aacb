/**
 * Handles messages and calls for people who are offline: tells the sender that the recipient is away, and sends push notifications to the
 * recipient's phones, which ring for a call.
 */
import { randomBytes } from 'node:crypto';
import { createQueues } from '../src/foundation/queues';
import type { Did, GroupId, PresenceMode } from '../src/foundation/records';
import type { Chores } from './chores';
import type { Clock } from './clock';
import { DID_LENGTH } from './credentials';
import { createFairQueue } from './fairQueue';
import type { Groups } from './groups';
import type { Call, Wake } from './mail/mailbox';
import { memoryLimits } from './memoryLimits';
import { type Push, pushLifetimeMs } from './push';
import { createQuota } from './rates';
import type { Settings } from './settings';
import type { Siblings } from './siblings';
import type { Sockets } from './sockets';
import type { Sources } from './sources';
import { isThere, one, type Store } from './store/store';
import { storedLimits } from './storedLimits';

/**
 * A call that is ringing: its invitation is still valid. `wake` is the id in its push notifications, by which the phone asks who is
 * calling.
 */
type Ringing = {
  caller: Did;
  recipient: Did;
  call_id: string;
  wake: string;
  mode: Call['mode'];
  pulse: number;
  next_at: number;
};
/**
 * An envelope that has not reached the recipient's app. The recipient may need a push notification, and the sender may have to be told that
 * the recipient is away.
 */
type MissedEnvelope = {
  recipient: Did;
  /** The number of the envelope in its recipient's mailbox. */
  n: number;
  wake: Wake;
  /** The DIDs of sender and recipient, separated by a space. */
  pair: string;
  isConnected: boolean;
  woken(): void;
  end(): void;
};
/** An envelope for which the recipient needs a push notification, or the sender has to be told that the recipient is away (`tells`). */
type NeededAlert = MissedEnvelope & { standing: Standing; tells: boolean };
/**
 * Which rights a sender has, according to the recipient's lists of friends: whether they may learn that the recipient is away, and whether
 * they may make the phone ring.
 */
type Standing = {
  isFriend: boolean;
  mayHearOfAbsence(isRequest?: boolean): boolean;
  mayRing: boolean;
  hasPhone: boolean;
};
/**
 * A stranger's rights towards a recipient who has no phone and does not hide their presence: the gateway tells the stranger that the
 * recipient is away only when the stranger sends a friend request.
 */
const STRANGER_STANDING: Standing = {
  isFriend: false,
  mayHearOfAbsence: (isRequest = false) => isRequest,
  mayRing: false,
  hasPhone: false,
};
type WakeRow = { thread: Did | GroupId; is_call: number; call_mode: string };

const PUSH_INTERVAL_WHILE_CALL_RINGS_MS = 6_000;
/**
 * Limits how many calls from one network can ring at the same time. A limit for each account would not help, because accounts cost nothing.
 */
const MAX_RINGING_CALLS_FROM_ONE_IP_NETWORK = 2_000;
/** A call stops ringing after this time. Apps show an older invitation as a missed call. */
const MAX_CALL_RINGING_TIME_MS = 45_000;
/** The length in characters of the id in a push notification: 16 bytes in base64url. */
const PUSH_NOTIFICATION_ID_LENGTH = 22;
/**
 * For how many envelopes one database query finds the phones that need a push notification. This is enough for all envelopes that arrive
 * between two commits of the database.
 */
const MAX_ENVELOPES_WHOSE_RECIPIENTS_ARE_LOOKED_UP_TOGETHER = 3_000;
/** After this many push notifications about messages of friends, the gateway does its other waiting work before it sends more. */
const MAX_PUSHES_FROM_FRIENDS_PER_EVENT_LOOP_ROUND = 50;
/** How many push notifications strangers can cause to one person in ten seconds. Further pushes would tell this person nothing new. */
const MAX_PUSHES_TO_RECIPIENT_FROM_ALL_STRANGERS_PER_TIME_WINDOW = 50;
const TIME_WINDOW_FOR_LIMIT_OF_PUSHES_FROM_STRANGERS_MS = 10_000;
/**
 * After this many push notifications about messages of strangers, the gateway does its other waiting work before it sends more. The number
 * is low, because pushes about messages of friends have to wait until then, and each push takes almost a millisecond. Members of large
 * groups are mostly strangers to each other.
 */
const MAX_PUSHES_FROM_STRANGERS_PER_EVENT_LOOP_ROUND = 20;

type Deps = {
  store: Store;
  siblings: Siblings;
  settings: Pick<Settings, 'mailboxDays'>;
  push: Push;
  groups: Pick<Groups, 'withMember'>;
  sources: Pick<Sources, 'add' | 'surroundingsOf'>;
  chores: Chores;
  sockets(): Pick<Sockets, 'of'>;
  clock: Pick<Clock, 'now' | 'earliest'>;
  report(event: string, error: unknown): void;
};

export function createAlerts(deps: Deps) {
  const { store, siblings, settings, push, groups, sources, chores, sockets, clock, report } = deps;
  const { now } = clock;
  const { query } = store;
  /** For each person who is away, the senders who were told so, and those who must not be told. */
  const toldSenders = new Map<Did, Set<string>>();
  /** Counts the senders in `toldSenders`. At a limit, the gateway forgets them all, and tells senders again that a recipient is away. */
  let toldCount = 0;
  function forgetTold() {
    toldSenders.clear();
    toldCount = 0;
  }

  const calls = createQuota(MAX_RINGING_CALLS_FROM_ONE_IP_NETWORK, MAX_CALL_RINGING_TIME_MS, now);
  const strangers = createQuota(
    MAX_PUSHES_TO_RECIPIENT_FROM_ALL_STRANGERS_PER_TIME_WINDOW,
    TIME_WINDOW_FOR_LIMIT_OF_PUSHES_FROM_STRANGERS_MS,
    now,
  );

  const inTurnOf = createQueues();
  /**
   * Stores the call signals of one caller in order. Otherwise an invitation could be stored after the signal that ends the call, and the
   * call would ring on.
   */
  const inTurnOrReport = (caller: Did, work: () => Promise<unknown>) =>
    inTurnOf(caller, work).catch((error) => report('a call could not be noted', error));

  const ring = ({ caller, recipient, wake, mode, pulse }: Ringing) =>
    push.send({
      did: recipient,
      body: { w: wake, c: true, m: mode, p: pulse },
      topic: wake,
      sender: caller,
      isFriend: false,
    });

  // Sends the next push notification for each ringing call. Every gateway on the same database does this, so a call goes on ringing if one
  // gateway stops.
  chores.every(1_000, async () => {
    const due = await query<Ringing>('SELECT * FROM ringing WHERE next_at <= ? AND ends_at > ?', now(), now());
    for (const { caller, recipient, call_id, pulse } of due) {
      const [mine] = await query<Ringing>(
        `UPDATE ringing SET pulse = pulse + 1, next_at = next_at + ${PUSH_INTERVAL_WHILE_CALL_RINGS_MS}
         WHERE caller = ? AND recipient = ? AND call_id = ? AND pulse = ? RETURNING *`,
        caller,
        recipient,
        call_id,
        pulse,
      );
      if (mine) await ring(mine);
    }
  });
  // Deletes calls that no longer ring, only some at a time, because all clients wait while the database deletes.
  chores.every(1_000, () =>
    query(
      `DELETE FROM ringing WHERE (caller, recipient, call_id) IN (
        SELECT caller, recipient, call_id FROM ringing WHERE ends_at <= ? LIMIT 500)`,
      now(),
    ),
  );
  chores.every(1_000, () =>
    query(
      'DELETE FROM wakes WHERE id IN (SELECT id FROM wakes WHERE at <= ? ORDER BY at LIMIT 500)',
      clock.earliest() - pushLifetimeMs(settings),
    ),
  );

  function tellSender(sender: Did, recipient: Did, wakeId: string) {
    for (const connection of sockets().of(sender))
      connection.send({ event: 'OFFLINE_QUEUED', recipient_did: recipient, wake_id: wakeId });
  }
  siblings.hear('away', (text) => tellSender(...(text.split(' ') as [Did, Did, string])));
  function noteThere(did: Did) {
    toldCount -= toldSenders.get(did)?.size ?? 0;
    toldSenders.delete(did);
  }
  siblings.hear('present', (did) => noteThere(did as Did));
  siblings.onGap(forgetTold);

  /** Starts the ringing of a call, unless its invitation has expired or the caller has cancelled it. */
  async function startRinging(caller: Did, recipient: Did, call: Call, wakeId: string) {
    const [ringing] = await query<Ringing>(
      `UPDATE ringing SET wake = ?, next_at = ?
       WHERE caller = ? AND recipient = ? AND call_id = ? AND wake = '' AND ends_at > ? RETURNING *`,
      wakeId,
      now() + PUSH_INTERVAL_WHILE_CALL_RINGS_MS,
      caller,
      recipient,
      call.id,
      now(),
    );
    if (ringing) await ring(ringing);
  }

  async function stopRinging(recipient: Did) {
    if (await one(query('SELECT 1 FROM ringing WHERE recipient = ?', recipient)))
      await query('DELETE FROM ringing WHERE recipient = ?', recipient);
  }

  /**
   * Reads from the database which rights senders have towards recipients, according to the recipients' lists of friends. A recipient
   * without lists has no friends and does not hide their presence. The query leaves out all senders who only have the rights of a stranger
   * (`STRANGER_STANDING`). In a flood of messages, most are strangers, and reading a row for each of them would take almost half of the
   * time.
   */
  async function standingsOf(pairs: readonly string[]): Promise<(pair: string) => Standing> {
    const rows = await query<{
      pair: string;
      mode: PresenceMode | null;
      is_friend: unknown;
      has_phone: unknown;
    }>(
      `SELECT * FROM (
         SELECT pair, mode,
           ${isThere('FROM friends WHERE friends.did = recipient AND friend = sender')} AS is_friend,
           ${isThere('FROM subscriptions WHERE subscriptions.did = recipient')} AS has_phone
         FROM (
           SELECT value AS pair, substr(value, 1, ${DID_LENGTH}) AS sender, substr(value, ${DID_LENGTH + 2}) AS recipient
           FROM json_each(?)
         ) AS asked LEFT JOIN presence ON presence.did = recipient
       ) AS standings WHERE is_friend OR has_phone OR mode <> 'mutual'`,
      JSON.stringify(pairs),
    );
    const standings = new Map(
      rows.map(({ pair, mode, is_friend, has_phone }) => {
        const isFriend = Boolean(is_friend);
        const standing = {
          isFriend,
          mayHearOfAbsence: (isRequest = false) => (isRequest || isFriend) && (!mode || mode === 'mutual'),
          mayRing: isFriend || !mode,
          hasPhone: Boolean(has_phone),
        };
        return [pair, standing];
      }),
    );
    return (pair) => standings.get(pair) ?? STRANGER_STANDING;
  }

  const reportFailure = (error: unknown) => report('somebody away could not be woken', error);
  /**
   * The messages whose push notifications are being sent at this moment, each named by its sender, recipient and group. Meanwhile, further
   * messages from this sender to the same recipient in the same chat need no push notification of their own.
   */
  const pendingPushes = new Set<string>();
  let unwoken = 0;

  /**
   * Returns a function to which envelopes are passed one by one. While `work` is running, it collects them, and then passes all of them to
   * the next call of `work`, which is faster than one call for each. If more than `most` envelopes wait, the senders take turns.
   */
  function inBatches<T extends MissedEnvelope>(most: number, work: (absences: T[]) => Promise<void>) {
    let news: T[] = [];
    const waiting = createFairQueue<T>();
    let isRunning = false;
    function next(): T[] {
      const absences = news;
      news = [];
      // All waiting envelopes fit into one batch, so the senders need not take turns.
      if (waiting.isEmpty() && absences.length <= most) return absences;
      for (const absence of absences) waiting.add(absence.wake.sender, absence);
      const taken: T[] = [];
      while (taken.length < most && !waiting.isEmpty()) taken.push(waiting.take()!);
      return taken;
    }
    async function run() {
      isRunning = true;
      // Waits until the code that is running now has ended, so that all envelopes that it passes get into one batch.
      await undefined;
      while (news.length || !waiting.isEmpty()) {
        const absences = next();
        // The gateway answers the sender of an envelope only after `end` was called for it. If `work` fails, it may not have called `end`,
        // so this is done here.
        await work(absences).catch((error) => {
          reportFailure(error);
          for (const { end } of absences) end();
        });
        await new Promise(setImmediate);
      }
      isRunning = false;
    }
    return (absence: T) => {
      news.push(absence);
      if (!isRunning) void run();
    };
  }

  /**
   * Finds out for each envelope whether its recipient can get a push notification, and sends it. The envelopes are handled in batches, so
   * that a flood of messages to people without phones does not delay others.
   */
  const alertWhereNeeded = inBatches<MissedEnvelope>(
    MAX_ENVELOPES_WHOSE_RECIPIENTS_ARE_LOOKED_UP_TOGETHER,
    async (absences) => {
      const standings = await standingsOf([...new Set(absences.map(({ pair }) => pair))]).catch(reportFailure);
      for (const absence of absences) {
        const standing = standings?.(absence.pair);
        const { recipient, wake, woken, end } = absence;
        const tells = standing !== undefined && mustTellSender(absence, standing);
        // Push notifications are only sent to people with a phone. For a call, the recipient must also allow this sender to make the phone
        // ring.
        const rings = standing?.hasPhone && (!wake.call || standing.mayRing);
        if (standing?.isFriend && (tells || rings)) wakeForFriend({ ...absence, standing, tells });
        else if (standing && (tells || rings) && strangers.take(recipient))
          wakeForStranger({ ...absence, standing, tells });
        else {
          if (standing) woken();
          end();
        }
      }
    },
  );

  async function wakeAll(absences: NeededAlert[]) {
    const wakes = await Promise.all(absences.map(prepare));
    // Stores the ids of all these push notifications in one statement. A message to a group wakes hundreds of people, and its sender waits
    // until all ids are stored.
    const texts = wakes.filter(({ wake }) => !wake.call);
    const calls = wakes.flatMap((one) => {
      const { call } = one.wake;
      return call ? note([one], Number(call.action === 'invite'), call.mode) : [];
    });
    await Promise.all([texts.length ? note(texts) : undefined, ...calls]);
    for (const one of wakes) void Promise.resolve(send(one)).then(one.end);
  }
  const wakeForFriend = inBatches(MAX_PUSHES_FROM_FRIENDS_PER_EVENT_LOOP_ROUND, wakeAll);
  /**
   * Push notifications about messages of strangers have a queue of their own. In a shared queue, where senders take turns, a friend would
   * have to wait for thousands of accounts, which cost an attacker nothing.
   */
  const wakeForStranger = inBatches<NeededAlert>(MAX_PUSHES_FROM_STRANGERS_PER_EVENT_LOOP_ROUND, wakeAll);

  /** Whether to tell the sender that the recipient is away. The sender is told only once, and again after the recipient was online. */
  function mustTellSender({ recipient, wake, isConnected }: MissedEnvelope, standing: Standing): boolean {
    const { sender, tellSender: asks, isRequest } = wake;
    if (toldCount >= memoryLimits.toldAway.mostOfAll) forgetTold();
    const known = toldSenders.get(recipient) ?? new Set();
    const what = isRequest ? `request ${sender}` : sender;
    if (!asks || isConnected || known.has(what)) return false;
    toldCount++;
    toldSenders.set(recipient, known.add(what));
    return standing.mayHearOfAbsence(isRequest);
  }

  async function prepare(absence: NeededAlert) {
    const { sender, group } = absence.wake;
    const known = await groups.withMember(sender, group).catch(reportFailure);
    return { ...absence, id: randomBytes(16).toString('base64url'), thread: known ?? sender };
  }
  type Prepared = Awaited<ReturnType<typeof prepare>>;

  const note = (wakes: readonly Prepared[], isCall = 0, callMode = '') =>
    query(
      `INSERT INTO wakes
       SELECT substr(value, 1, ${PUSH_NOTIFICATION_ID_LENGTH}), substr(value, ${PUSH_NOTIFICATION_ID_LENGTH + 1}),
         CAST(? AS INTEGER), CAST(? AS TEXT), CAST(? AS BIGINT)
       FROM json_each(?)`,
      isCall,
      callMode,
      now(),
      JSON.stringify(wakes.map(({ id, thread }) => id + thread)),
    );

  function send({ id, thread, recipient, n, wake, woken, standing, tells }: Prepared) {
    const { sender, call } = wake;
    const { isFriend, hasPhone } = standing;
    sources.add(sender, storedLimits.wakes.bytes);
    if (tells) {
      tellSender(sender, recipient, id);
      siblings.tell('away', `${sender} ${recipient} ${id}`);
    }
    if (!hasPhone) return woken();
    // The invitation to a call makes the phone ring, unless it already rings for this call or the call has ended.
    return call?.action === 'invite'
      ? inTurnOrReport(sender, () => startRinging(sender, recipient, call, id).then(woken))
      : push.send({
          did: recipient,
          body: { w: id, p: 0 },
          topic: thread,
          letter: n,
          sender,
          isFriend,
          done: woken,
        });
  }

  return {
    async mayHearOfAbsence(sender: Did, recipient: Did): Promise<boolean> {
      const pair = `${sender} ${recipient}`;
      return (await standingsOf([pair]))(pair).mayHearOfAbsence();
    },

    /**
     * Stores a call when the caller invites somebody, so that `startRinging` can make the phone ring if the person is away. Deletes the
     * call when the caller sends any later signal except network addresses (`ice`), such as the one that ends the call.
     */
    async noteCall(caller: Did, recipient: Did, { id, action, mode }: Call): Promise<void> {
      if (action === 'ice' || (action === 'invite' && !calls.take(sources.surroundingsOf(caller)))) return;
      await inTurnOrReport(caller, () =>
        action === 'invite'
          ? query(
              `INSERT INTO ringing
               SELECT CAST(? AS TEXT), CAST(? AS TEXT), CAST(? AS TEXT), '', CAST(? AS TEXT), 0, NULL, CAST(? AS BIGINT)
               WHERE (SELECT count(*) FROM ringing WHERE caller = ?) < ${storedLimits.ringing.most} ON CONFLICT DO NOTHING`,
              caller,
              recipient,
              id,
              mode,
              now() + MAX_CALL_RINGING_TIME_MS,
              caller,
            )
          : query('DELETE FROM ringing WHERE caller = ? AND recipient = ? AND call_id = ?', caller, recipient, id),
      );
    },

    /**
     * Sends a push notification to a recipient who is away, or whose app does not respond although it is connected (`isConnected`). Push
     * notifications about envelopes of one sender are sent in their order. Resolves when this one is being sent. `noteWoken` runs when the
     * push service has accepted it, when it was stored to be sent later, or when none is needed, for example because the recipient has no
     * phone.
     */
    absent(recipient: Did, n: number, wake: Wake, noteWoken: () => void, isConnected = false): Promise<void> {
      /**
       * On a full disk, the database cannot note that this push notification was sent. The error is caught here, so that other recipients
       * still get theirs.
       */
      const woken = () => {
        try {
          noteWoken();
        } catch (error) {
          reportFailure(error);
        }
      };
      const { sender, group, call, tellSender, isRequest } = wake;
      const pair = `${sender} ${recipient}`;
      const what = call ? undefined : `${pair} ${group} ${tellSender} ${isRequest}`;
      if (what && pendingPushes.has(what)) {
        woken();
        return Promise.resolve();
      }
      if (what) pendingPushes.add(what);
      unwoken++;
      return new Promise((resolve) => {
        let isOver = false;
        const end = () => {
          if (isOver) return;
          isOver = true;
          unwoken--;
          if (what) pendingPushes.delete(what);
          resolve();
        };
        alertWhereNeeded({ recipient, n, wake, pair, isConnected, woken, end });
      });
    },

    /** True while so many push notifications still have to be sent that the gateway delays its answers to senders. */
    isBehind: () => unwoken > memoryLimits.unwoken.mostOfAll,

    /** Call this when a person has come online. Ends the push notifications that make their phones ring. */
    present(did: Did): Promise<void> {
      noteThere(did);
      siblings.tell('present', did);
      return stopRinging(did).catch((error) => report('a call rings on', error));
    },

    /**
     * Finds the conversation to which a push notification belongs, by the id in it. The service worker of the page asks for this, to show a
     * notification while the app is closed.
     */
    async wake(id: string) {
      const wake = await one(
        query<WakeRow>(
          'SELECT sender AS thread, is_call, call_mode FROM wakes WHERE id = ? AND at > ?',
          id,
          clock.earliest() - pushLifetimeMs(settings),
        ),
      );
      return wake && { sender_did: wake.thread, is_call: Number(wake.is_call) === 1, call_mode: wake.call_mode };
    },
  };
}
export type Alerts = ReturnType<typeof createAlerts>;
