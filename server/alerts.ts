/** What happens when somebody is not there: the sender hears of it, the recipient's device is woken, and calls ring on. */
import { randomBytes } from 'node:crypto';
import type { Did, GroupId } from '../src/foundation/records';
import type { Chores } from './chores';
import { type Push, pushLifetimeMs } from './push';
import type { Settings } from './settings';
import type { Connection } from './sockets';
import type { Sqlite } from './store/sqlite/sqliteStore';

export type Call = { id: string; action: string; mode: 'audio' | 'video' };
type Absence = {
  from: Connection;
  recipient: Did;
  /** The conversation: that of a group, or with the sender. */
  thread: Did | GroupId;
  call: Call | undefined;
  tellSender: boolean;
};
/** An invitation that still stands; it rings once it has a wake id. */
type Ringing = { recipient: Did; wake: string; mode: Call['mode']; pulse: number; nextAt: number; endsAt: number };
type Wake = { sender: Did; is_call: number; call_mode: string };

const RING_EVERY_MS = 6_000;
/** Clients take an older invitation for a missed call. */
const RING_MS = 45_000;
const MOST_TOLD = 100_000;

const callKey = (caller: Did, recipient: Did, call: Call) => `${caller} ${recipient} ${call.id}`;

type Deps = { sqlite: Sqlite; settings: Pick<Settings, 'mailboxDays'>; push: Push; chores: Chores; now(): number };

export function createAlerts({ sqlite, settings, push, chores, now }: Deps) {
  const insertWake = sqlite.write('INSERT INTO wakes VALUES (?, ?, ?, ?, ?)');
  const deleteWakes = sqlite.write('DELETE FROM wakes WHERE at <= ?');
  const findWake = sqlite.read<Wake>('SELECT * FROM wakes WHERE id = ? AND at > ?');
  /** Who has already heard that this person is away. */
  const told = new Map<Did, Set<Did>>();
  const ringing = new Map<string, Ringing>();

  const ring = ({ recipient, wake, mode, pulse }: Ringing) =>
    push.send(recipient, { w: wake, c: true, m: mode, p: pulse }, wake);

  chores.every(1_000, () => {
    for (const [key, one] of ringing) {
      if (now() >= one.endsAt) ringing.delete(key);
      else if (now() >= one.nextAt) {
        one.pulse++;
        one.nextAt += RING_EVERY_MS;
        ring(one);
      }
    }
  });
  chores.every(600_000, () => deleteWakes(now() - pushLifetimeMs(settings)));

  return {
    /** Follows a call by the signals of the caller. */
    noteCall(caller: Did, recipient: Did, call: Call) {
      const key = callKey(caller, recipient, call);
      const { mode } = call;
      if (call.action !== 'invite') {
        if (call.action !== 'ice') ringing.delete(key);
      } else if (!ringing.has(key))
        ringing.set(key, { recipient, wake: '', mode, pulse: 0, nextAt: Infinity, endsAt: now() + RING_MS });
    },

    async absent({ from, recipient, thread, call, tellSender }: Absence) {
      const isReachable = await push.reaches(recipient);
      const known = told.get(recipient) ?? new Set();
      const tell = tellSender && !known.has(from.did);
      const invitation = call?.action === 'invite' ? ringing.get(callKey(from.did, recipient, call)) : undefined;
      // A call that is over, or rings already, needs no other push.
      const canWake = isReachable && (call?.action !== 'invite' || invitation?.wake === '');
      if (!tell && !canWake) return;
      const wake = randomBytes(16).toString('base64url');
      insertWake(wake, thread, Number(call?.action === 'invite'), call?.mode ?? '', now());
      if (tell) {
        if (told.size >= MOST_TOLD) told.clear();
        told.set(recipient, known.add(from.did));
        from.send({ event: 'OFFLINE_QUEUED', recipient_did: recipient, wake_id: wake });
      }
      if (!canWake) return;
      if (!invitation) return push.send(recipient, { w: wake, p: 0 }, thread);
      invitation.wake = wake;
      invitation.nextAt = now() + RING_EVERY_MS;
      ring(invitation);
    },

    /** The recipient is there again. */
    present(did: Did) {
      told.delete(did);
      for (const [key, one] of ringing) if (one.recipient === did) ringing.delete(key);
    },

    /** Which conversation is behind a wake id, for the notification of a page that is not open. */
    wake(id: string) {
      const wake = findWake.one(id, now() - pushLifetimeMs(settings));
      return wake && { sender_did: wake.sender, is_call: wake.is_call === 1, call_mode: wake.call_mode };
    },
  };
}
export type Alerts = ReturnType<typeof createAlerts>;
