/**
 * One call from its first signal to its end. Whoever waits for something on its behalf asks `signal` afterwards: the end of the
 * call, whatever its reason, has aborted it.
 */
import { createQueue } from '../foundation/queues';
import type { Did } from '../foundation/records';
import type { SendControl } from '../messaging/sending/sendControl';
import { type CallSignal, encodeCallControl } from '../protocol/controls/callSignal';
import type { CallMode } from '../protocol/controls/localNotices';
import type { CallRenegotiation } from './callRenegotiation';
import type { CallSession } from './callSession';

/** "ring": nobody answers; "connect": no way is found; "lost": the way broke. */
type Timer = 'ring' | 'connect' | 'lost';

export type About = { id: string; peerDid: Did; mode: CallMode; role: 'caller' | 'callee' };

export type Call = ReturnType<typeof createCall>;

export function createCall(about: About, sendControl: SendControl) {
  const end = new AbortController();
  const next = createQueue();
  const timers = new Map<Timer, ReturnType<typeof setTimeout>>();
  const forget = (...names: Timer[]) => {
    for (const name of names) clearTimeout(timers.get(name));
  };
  end.signal.addEventListener('abort', () => forget(...timers.keys()));

  return {
    ...about,
    signal: end.signal,
    end: () => end.abort(),

    /** Replaces the former one of that name. Nothing of it runs after the end of the call. */
    after(ms: number, name: Timer, run: () => void): void {
      forget(name);
      if (!end.signal.aborted) timers.set(name, setTimeout(run, ms));
    },
    forget,

    /** One after the other, also what is still to be said when the call is over. */
    send: (signal: Omit<CallSignal, 'kind' | 'callId'>): Promise<boolean> =>
      next(async () => {
        const { outcome } = await sendControl(about.peerDid, encodeCallControl({ callId: about.id, ...signal }));
        return outcome === 'sent';
      }),

    /** What the caller offers, while their call rings here. */
    offer: undefined as string | undefined,
    isAnswering: false,
    /** From before there was a session that could take them. */
    early: [] as RTCIceCandidateInit[],
    session: undefined as CallSession | undefined,
    renegotiation: undefined as CallRenegotiation | undefined,
    farewell: undefined as (() => void) | undefined,
  };
}

/** 16 hexadecimal digits. When two people call each other in the same moment, the larger id stays. */
export function newCallId(): string {
  const { crypto } = globalThis;
  if (crypto?.randomUUID) return crypto.randomUUID().replaceAll('-', '').slice(0, 16);
  return Date.now().toString(36) + Math.random().toString(36).slice(2, 10);
}

export const CALL_INVITE_MAX_AGE_MS = 45_000;
const MOST_AHEAD_MS = 60_000;

/** Too old to ring, or without a time that could tell. */
export function isStaleCallInvite({ action, ts }: Pick<CallSignal, 'action' | 'ts'>, now: number): boolean {
  if (action !== 'invite') return false;
  return ts === undefined || now - ts > CALL_INVITE_MAX_AGE_MS || now - ts < -MOST_AHEAD_MS;
}
