/** What happens when somebody is not there: the sender hears of it, the recipient's device is woken, and calls ring on. */
import { randomBytes } from 'node:crypto';
import type { Did, GroupId, PresenceMode } from '../src/foundation/records';
import type { Chores } from './chores';
import type { Clock } from './clock';
import type { Groups } from './groups';
import type { Call, Wake } from './mail/mailbox';
import { type Push, pushLifetimeMs } from './push';
import type { Settings } from './settings';
import type { Siblings } from './siblings';
import type { Sockets } from './sockets';
import type { Sources } from './sources';
import { one, type Store } from './store/store';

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
type WakeRow = { thread: Did | GroupId; is_call: number; call_mode: string };

const RING_EVERY_MS = 6_000;
/** Clients take an older invitation for a missed call. */
const RING_MS = 45_000;
const MOST_TOLD = 100_000;
/** What a wake id takes on the disk, for weeks. */
const WAKE_BYTES = 200;
/** Letters of one person to another: those behind them would say the same to the phone. */
const MOST_UNDER_WAY = 10;

type Deps = {
  store: Store;
  siblings: Siblings;
  settings: Pick<Settings, 'mailboxDays'>;
  push: Push;
  groups: Pick<Groups, 'withMember'>;
  sources: Pick<Sources, 'add'>;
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

  /** What one call is told after another: an invitation must not come behind the word that ends it. */
  let calls: Promise<unknown> = Promise.resolve();
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const run = calls.then(work);
    calls = run.catch((error) => report('a call could not be noted', error));
    return run;
  }

  const ring = ({ recipient, wake, mode, pulse }: Ringing) =>
    push.send(recipient, { w: wake, c: true, m: mode, p: pulse }, wake);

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
  chores.every(60_000, () => query('DELETE FROM ringing WHERE ends_at <= ?', now()));
  chores.every(600_000, () => query('DELETE FROM wakes WHERE at <= ?', clock.earliest() - pushLifetimeMs(settings)));

  function tellSender(sender: Did, recipient: Did, wakeId: string) {
    for (const connection of sockets().of(sender))
      connection.send({ event: 'OFFLINE_QUEUED', recipient_did: recipient, wake_id: wakeId });
  }
  siblings.hear('away', (text) => tellSender(...(text.split(' ') as [Did, Did, string])));
  function noteThere(did: Did) {
    told.delete(did);
    push.forget(did);
  }
  siblings.hear('present', (did) => noteThere(did as Did));
  siblings.onGap(() => told.clear());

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
      await inTurn(() => query('DELETE FROM ringing WHERE recipient = ?', recipient));
  }

  /** What the recipient's lists say of the sender. Whoever has said nothing yet has no friends, and hides from nobody. */
  async function standingOf(sender: Did, recipient: Did) {
    const row = await one(
      query<{ mode: PresenceMode; names_friends: number; is_friend: unknown }>(
        `SELECT mode, names_friends, EXISTS (SELECT 1 FROM friends WHERE did = presence.did AND friend = ?) AS is_friend
         FROM presence WHERE did = ?`,
        sender,
        recipient,
      ),
    );
    const isFriend = Boolean(row?.is_friend);
    return {
      mayHearOfAbsence: (isRequest = false) => (isRequest || isFriend) && (!row || row.mode === 'mutual'),
      // An older version of the app keeps its friends to itself while its user hides.
      mayRing: isFriend || !row || (row.mode === 'hidden' && !Number(row.names_friends)),
    };
  }

  const underWay = new Map<string, number>();
  /** No call waits behind the letters of a flood. */
  const last: Record<'call' | 'letter', Promise<void>> = { call: Promise.resolve(), letter: Promise.resolve() };
  /** What has to be done in turn. `woken` runs when the push services have it, or nobody can be woken. */
  async function prepare(
    recipient: Did,
    { sender, group, call, tellSender: asks, isRequest }: Wake,
    woken: () => void,
    isConnected: boolean,
  ) {
    const known = told.get(recipient) ?? new Set();
    const what = isRequest ? `request ${sender}` : sender;
    const wants = asks && !isConnected && !known.has(what);
    if (wants) {
      if (told.size >= MOST_TOLD) told.clear();
      told.set(recipient, known.add(what));
    }
    const standing = wants || call ? await standingOf(sender, recipient) : undefined;
    // As in the open app.
    if (call && !standing!.mayRing) return woken;
    const tells = wants && standing!.mayHearOfAbsence(isRequest);
    const canWake = await push.reaches(recipient);
    if (!tells && !canWake) return woken;
    const id = randomBytes(16).toString('base64url');
    const thread = (await groups.withMember(sender, group)) ?? sender;
    const isInvitation = call?.action === 'invite';
    await query('INSERT INTO wakes VALUES (?, ?, ?, ?, ?)', id, thread, Number(isInvitation), call?.mode ?? '', now());
    sources.add(sender, WAKE_BYTES);
    if (tells) {
      tellSender(sender, recipient, id);
      siblings.tell('away', `${sender} ${recipient} ${id}`);
    }
    if (!canWake) return woken;
    // A call that is over, or rings already, needs no other push.
    return isInvitation
      ? () => inTurn(() => startRinging(sender, recipient, call, id)).then(woken)
      : () => push.send(recipient, { w: id, p: 0 }, thread, woken);
  }

  return {
    mayHearOfAbsence: async (sender: Did, recipient: Did): Promise<boolean> =>
      (await standingOf(sender, recipient)).mayHearOfAbsence(),

    /** Follows a call by the signals of the caller. */
    noteCall(caller: Did, recipient: Did, { id, action, mode }: Call) {
      if (action === 'ice') return;
      void inTurn(() =>
        action === 'invite'
          ? query(
              `INSERT INTO ringing VALUES (?, ?, ?, '', ?, 0, NULL, ?) ON CONFLICT DO NOTHING`,
              caller,
              recipient,
              id,
              mode,
              now() + RING_MS,
            )
          : query('DELETE FROM ringing WHERE caller = ? AND recipient = ? AND call_id = ?', caller, recipient, id),
      );
    },

    /**
     * `isConnected`: their line works, but nobody behind it takes anything. Pushes leave in the order of the letters. Resolves when
     * this one is on its way; `woken` runs when nobody has to see to it any more.
     */
    absent(recipient: Did, wake: Wake, woken: () => void, isConnected = false): Promise<void> {
      const pair = `${wake.sender} ${recipient} ${wake.group ?? ''}`;
      const before = underWay.get(pair) ?? 0;
      if (before >= MOST_UNDER_WAY && !wake.call) {
        woken();
        return Promise.resolve();
      }
      underWay.set(pair, before + 1);
      const kind = wake.call ? 'call' : 'letter';
      const earlier = last[kind];
      const prepared = prepare(recipient, wake, woken, isConnected);
      // It may fail before its turn, which is when somebody looks.
      prepared.catch(() => {});
      last[kind] = earlier
        .then(() => prepared)
        .then((send) => send())
        .catch((error) => report('somebody away could not be woken', error))
        .then(() => {
          const rest = underWay.get(pair)! - 1;
          if (rest) underWay.set(pair, rest);
          else underWay.delete(pair);
        });
      return last[kind];
    },

    /** The recipient is there again. Resolves when nothing rings any more. */
    present(did: Did): Promise<void> {
      noteThere(did);
      siblings.tell('present', did);
      return stopRinging(did).catch((error) => report('a call rings on', error));
    },

    /** No push that failed before is needed any more. */
    hasReadAll: push.forget,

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
