/** What happens when somebody is not there: the sender hears of it, the recipient's device is woken, and calls ring on. */
import { randomBytes } from 'node:crypto';
import { createQueues } from '../src/foundation/queues';
import type { Did, GroupId, PresenceMode } from '../src/foundation/records';
import type { Chores } from './chores';
import type { Clock } from './clock';
import { DID_LENGTH } from './credentials';
import type { Groups } from './groups';
import { createLanes } from './lanes';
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

/** An invitation that still stands; it rings once it has a wake id. */
type Ringing = {
  caller: Did;
  recipient: Did;
  call_id: string;
  wake: string;
  mode: Call['mode'];
  pulse: number;
  next_at: number;
};
/** A letter for somebody who is not there. */
type Absence = {
  recipient: Did;
  /** Its number there. */
  n: number;
  wake: Wake;
  /** Sender and recipient. */
  pair: string;
  isConnected: boolean;
  woken(): void;
  end(): void;
};
/** Somebody has to hear of it. */
type Waking = Absence & { standing: Standing; tells: boolean };
/** What the recipient's lists say of the sender. */
type Standing = {
  isFriend: boolean;
  mayHearOfAbsence(isRequest?: boolean): boolean;
  mayRing: boolean;
  hasPhone: boolean;
};
/** How a stranger stands to somebody who has no phone and does not hide. */
const NOTHING_SAID: Standing = {
  isFriend: false,
  mayHearOfAbsence: (isRequest = false) => isRequest,
  mayRing: false,
  hasPhone: false,
};
type WakeRow = { thread: Did | GroupId; is_call: number; call_mode: string };

const RING_EVERY_MS = 6_000;
/** So many phones may ring for one network: accounts cost nothing. */
const MOST_CALLS_FROM_THERE = 2_000;
/** Clients take an older invitation for a missed call. */
const RING_MS = 45_000;
/** 16 bytes as text. */
const WAKE_ID_LENGTH = 22;
/**
 * Letters whose readers are looked up together, and those of them who are woken. As many as come between two commits: of a letter that
 * is written before, it has to be noted afterwards that it wakes nobody.
 */
const MOST_AT_ONCE = 3_000;
const MOST_WRITTEN_AT_ONCE = 50;
/** Letters of strangers that wake one person in a time: the phone has rung enough for the others, too. */
const MOST_STRANGERS = 50;
const STRANGERS_MS = 10_000;
/**
 * So many are woken at once for strangers, which most members of a large group are to each other. Each push takes
 * almost a millisecond, and friends come between.
 */
const MOST_STRANGE_AT_ONCE = 20;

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
  /** Who has already heard that this person is away, or may not. */
  const told = new Map<Did, Set<string>>();
  /** All of them together. */
  let toldCount = 0;
  function forgetTold() {
    told.clear();
    toldCount = 0;
  }

  const calls = createQuota(MOST_CALLS_FROM_THERE, RING_MS, now);
  const strangers = createQuota(MOST_STRANGERS, STRANGERS_MS, now);

  const inTurnOf = createQueues();
  /** What one person says of their calls, one after the other: an invitation must not come behind the word that ends it. */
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

  // Whichever gateway comes first does it, so that a call rings on when one has ended.
  chores.every(1_000, async () => {
    const due = await query<Ringing>('SELECT * FROM ringing WHERE next_at <= ? AND ends_at > ?', now(), now());
    for (const { caller, recipient, call_id, pulse } of due) {
      const [mine] = await query<Ringing>(
        `UPDATE ringing SET pulse = pulse + 1, next_at = next_at + ${RING_EVERY_MS}
         WHERE caller = ? AND recipient = ? AND call_id = ? AND pulse = ? RETURNING *`,
        caller,
        recipient,
        call_id,
        pulse,
      );
      if (mine) await ring(mine);
    }
  });
  // Old ones go in small helpings, since everybody waits meanwhile.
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
    toldCount -= told.get(did)?.size ?? 0;
    told.delete(did);
  }
  siblings.hear('present', (did) => noteThere(did as Did));
  siblings.onGap(forgetTold);

  /** If the invitation still stands. */
  async function startRinging(caller: Did, recipient: Did, call: Call, wakeId: string) {
    const [ringing] = await query<Ringing>(
      `UPDATE ringing SET wake = ?, next_at = ?
       WHERE caller = ? AND recipient = ? AND call_id = ? AND wake = '' AND ends_at > ? RETURNING *`,
      wakeId,
      now() + RING_EVERY_MS,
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
   * What the recipients' lists say of the senders. Whoever has said nothing yet has no friends, and hides from nobody. A flood is mostly
   * for people with `NOTHING_SAID`: a row for each of them would take almost half of the time.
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
    return (pair) => standings.get(pair) ?? NOTHING_SAID;
  }

  const reportFailure = (error: unknown) => report('somebody away could not be woken', error);
  /** What phones are about to hear: whatever else comes meanwhile would say the same to them. */
  const underWay = new Set<string>();
  let unwoken = 0;

  /** What came meanwhile goes together, so that nobody waits for the flood to one phone, and senders take turns. */
  function inBatches<T extends Absence>(most: number, work: (absences: T[]) => Promise<void>) {
    let news: T[] = [];
    const waiting = createLanes<T>();
    let isRunning = false;
    function next(): T[] {
      const absences = news;
      news = [];
      // Mostly all that came can go at once, and nobody has to wait for a turn.
      if (waiting.isEmpty() && absences.length <= most) return absences;
      for (const absence of absences) waiting.add(absence.wake.sender, absence);
      const taken: T[] = [];
      while (taken.length < most && !waiting.isEmpty()) taken.push(waiting.take()!);
      return taken;
    }
    async function run() {
      isRunning = true;
      // All that comes in this moment goes together.
      await undefined;
      while (news.length || !waiting.isEmpty()) {
        const absences = next();
        // Their senders wait for a receipt, whatever happens.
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

  /** Most of a flood is for people whom nothing can wake: nobody waits until all of it has been looked through. */
  const look = inBatches<Absence>(MOST_AT_ONCE, async (absences) => {
    const standings = await standingsOf([...new Set(absences.map(({ pair }) => pair))]).catch(reportFailure);
    for (const absence of absences) {
      const standing = standings?.(absence.pair);
      const { recipient, wake, woken, end } = absence;
      const tells = standing !== undefined && shallTell(absence, standing);
      // As in the open app.
      const rings = standing?.hasPhone && (!wake.call || standing.mayRing);
      if (standing?.isFriend && (tells || rings)) wakeForFriend({ ...absence, standing, tells });
      else if (standing && (tells || rings) && strangers.take(recipient))
        wakeForStranger({ ...absence, standing, tells });
      else {
        if (standing) woken();
        end();
      }
    }
  });

  async function wakeAll(absences: Waking[]) {
    const wakes = await Promise.all(absences.map(prepare));
    // Texts together: one to a group wakes hundreds, and its sender waits for that.
    const texts = wakes.filter(({ wake }) => !wake.call);
    const calls = wakes.flatMap((one) => {
      const { call } = one.wake;
      return call ? note([one], Number(call.action === 'invite'), call.mode) : [];
    });
    await Promise.all([texts.length ? note(texts) : undefined, ...calls]);
    for (const one of wakes) void Promise.resolve(send(one)).then(one.end);
  }
  const wakeForFriend = inBatches(MOST_WRITTEN_AT_ONCE, wakeAll);
  /** Accounts cost nothing: thousands of them would each have a turn before a friend. */
  const wakeForStranger = inBatches<Waking>(MOST_STRANGE_AT_ONCE, wakeAll);

  /** Whether the sender has to hear that they are away, once until they come back. */
  function shallTell({ recipient, wake, isConnected }: Absence, standing: Standing): boolean {
    const { sender, tellSender: asks, isRequest } = wake;
    if (toldCount >= memoryLimits.toldAway.mostOfAll) forgetTold();
    const known = told.get(recipient) ?? new Set();
    const what = isRequest ? `request ${sender}` : sender;
    if (!asks || isConnected || known.has(what)) return false;
    toldCount++;
    told.set(recipient, known.add(what));
    return standing.mayHearOfAbsence(isRequest);
  }

  async function prepare(absence: Waking) {
    const { sender, group } = absence.wake;
    const known = await groups.withMember(sender, group).catch(reportFailure);
    return { ...absence, id: randomBytes(16).toString('base64url'), thread: known ?? sender };
  }
  type Prepared = Awaited<ReturnType<typeof prepare>>;

  const note = (wakes: readonly Prepared[], isCall = 0, callMode = '') =>
    query(
      `INSERT INTO wakes
       SELECT substr(value, 1, ${WAKE_ID_LENGTH}), substr(value, ${WAKE_ID_LENGTH + 1}),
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
    // A call that is over, or rings already, needs no other push.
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

    /** Follows a call by the signals of the caller. */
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
              now() + RING_MS,
              caller,
            )
          : query('DELETE FROM ringing WHERE caller = ? AND recipient = ? AND call_id = ?', caller, recipient, id),
      );
    },

    /**
     * `isConnected`: their line works, but nobody behind it takes anything. Pushes leave in the order of the letters. Resolves when
     * this one is on its way; `noteWoken` runs when the push services have it, or nobody can be woken.
     */
    absent(recipient: Did, n: number, wake: Wake, noteWoken: () => void, isConnected = false): Promise<void> {
      /** On a full disk it fails, and the others are woken all the same. */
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
      if (what && underWay.has(what)) {
        woken();
        return Promise.resolve();
      }
      if (what) underWay.add(what);
      unwoken++;
      return new Promise((resolve) => {
        let isOver = false;
        const end = () => {
          if (isOver) return;
          isOver = true;
          unwoken--;
          if (what) underWay.delete(what);
          resolve();
        };
        look({ recipient, n, wake, pair, isConnected, woken, end });
      });
    },

    /** Whoever writes to people who are away has to wait until these are being woken. */
    isBehind: () => unwoken > memoryLimits.unwoken.mostOfAll,

    /** The recipient is there again. Resolves when nothing rings any more. */
    present(did: Did): Promise<void> {
      noteThere(did);
      siblings.tell('present', did);
      return stopRinging(did).catch((error) => report('a call rings on', error));
    },

    /** Which conversation is behind a wake id, for the notification of a page that is not open. */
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
