/**
 * One call from its first signal to its end. When the call ends, `signal` is aborted. Code that has awaited something has to check `signal`
 * before it goes on.
 */
import { createQueue } from '../foundation/queues';
import type { Did } from '../foundation/records';
import type { SendControl } from '../messaging/sending/sendControl';
import { type CallSignal, encodeCallControl } from '../protocol/controls/callSignal';
import type { CallMode } from '../protocol/controls/localNotices';
import type { CallRenegotiation } from './callRenegotiation';
import type { CallSession } from './callSession';

/**
 * The timeouts of a call: "ring" until it is answered, "connect" until it is connected, and "lost" until a broken connection works again.
 */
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

    /** Runs `run` after `ms`, unless the call has ended by then. Replaces the earlier timer with the same name. */
    after(ms: number, name: Timer, run: () => void): void {
      forget(name);
      if (!end.signal.aborted) timers.set(name, setTimeout(run, ms));
    },
    forget,

    /** Sends signals of this call one after the other, also after the call has ended. Resolves to false if a signal was not sent. */
    send: (signal: Omit<CallSignal, 'kind' | 'callId'>): Promise<boolean> =>
      next(async () => {
        const { outcome } = await sendControl(about.peerDid, encodeCallControl({ callId: about.id, ...signal }));
        return outcome === 'sent';
      }),

    /** The caller's connection offer, kept until the user accepts the call. */
    offer: undefined as string | undefined,
    isAnswering: false,
    /** Network addresses (ICE candidates) of the other device that arrived before the connection was ready for them. */
    earlyCandidates: [] as RTCIceCandidateInit[],
    session: undefined as CallSession | undefined,
    renegotiation: undefined as CallRenegotiation | undefined,
    sendPreparedHangup: undefined as (() => void) | undefined,
  };
}

/** Creates a random id for a call. If two people call each other at the same moment, the call with the larger id continues. */
export function newCallId(): string {
  const { crypto } = globalThis;
  if (crypto?.randomUUID) return crypto.randomUUID().replaceAll('-', '').slice(0, 16);
  return Date.now().toString(36) + Math.random().toString(36).slice(2, 10);
}

export const CALL_INVITE_MAX_AGE_MS = 45_000;
const ACCEPT_CALL_INVITES_DATED_IN_FUTURE_BY_UP_TO_MS = 60_000;

/** True if an invitation is too old to ring, or its time is missing or far in the future. */
export function isStaleCallInvite({ action, ts }: Pick<CallSignal, 'action' | 'ts'>, now: number): boolean {
  if (action !== 'invite') return false;
  return (
    ts === undefined || now - ts > CALL_INVITE_MAX_AGE_MS || now - ts < -ACCEPT_CALL_INVITES_DATED_IN_FUTURE_BY_UP_TO_MS
  );
}
