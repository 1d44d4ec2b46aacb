/** What happens when somebody is not there: the sender hears of it, the recipient's device is woken, and calls ring on. */
import { randomBytes } from 'node:crypto';
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import type { Push } from './push';
import type { Connection } from './sockets';
import type { Store } from './store';

export type Call = { id: string; action: string; mode: 'audio' | 'video' };
type Absence = { from: Connection; recipient: Did; call: Call | undefined; tellSender: boolean };
type Ringing = { recipient: Did; wake: string; call: Call; pulse: number; nextAt: number; endsAt: number };
type Wake = { sender: Did; is_call: number; call_mode: string };

/** Whoever knows a wake id learns the sender, so it is long and short-lived. */
const WAKE_MS = 86_400_000;
const RING_EVERY_MS = 6_000;
/** Clients take an older invitation for a missed call. */
const RING_MS = 45_000;

type Deps = { store: Store; push: Push; chores: Chores; now(): number };

export function createAlerts({ store, push, chores, now }: Deps) {
  const insertWake = store.write('INSERT INTO wakes VALUES (?, ?, ?, ?, ?)');
  const deleteWakes = store.write('DELETE FROM wakes WHERE at <= ?');
  const findWake = store.read<Wake>('SELECT * FROM wakes WHERE id = ? AND at > ?');
  /** Who has already heard that this person is away. */
  const told = new Map<Did, Set<Did>>();
  const ringing = new Map<string, Ringing>();

  const ring = ({ recipient, wake, call, pulse }: Ringing) =>
    push.send(recipient, { w: wake, c: true, m: call.mode, p: pulse }, call.id);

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
  chores.every(600_000, () => deleteWakes(now() - WAKE_MS));

  return {
    absent({ from, recipient, call, tellSender }: Absence) {
      const known = told.get(recipient) ?? new Set();
      const tell = tellSender && !known.has(from.did);
      const canWake = push.reaches(recipient);
      if (!tell && !canWake) return;
      const wake = randomBytes(16).toString('base64url');
      const isInvite = call?.action === 'invite';
      insertWake(wake, from.did, Number(isInvite), call?.mode ?? '', now());
      if (tell) {
        told.set(recipient, known.add(from.did));
        from.send({ event: 'OFFLINE_QUEUED', recipient_did: recipient, wake_id: wake });
      }
      if (!canWake) return;
      if (!call || !isInvite) return push.send(recipient, { w: wake, p: 0 }, from.did);
      const one = { recipient, wake, call, pulse: 0, nextAt: now() + RING_EVERY_MS, endsAt: now() + RING_MS };
      ringing.set(`${from.did} ${recipient} ${call.id}`, one);
      ring(one);
    },

    /** The caller gave up, or the call took another turn. */
    endCall: (caller: Did, recipient: Did, callId: string) => void ringing.delete(`${caller} ${recipient} ${callId}`),

    /** The recipient is there again. */
    present(did: Did) {
      told.delete(did);
      for (const [key, one] of ringing) if (one.recipient === did) ringing.delete(key);
    },

    /** Who is behind a wake id, for the notification of a page that is not open. */
    wake(id: string) {
      const wake = findWake.one(id, now() - WAKE_MS);
      return wake && { sender_did: wake.sender, is_call: wake.is_call === 1, call_mode: wake.call_mode };
    },
  };
}
export type Alerts = ReturnType<typeof createAlerts>;
