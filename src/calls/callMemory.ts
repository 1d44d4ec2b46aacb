/** What is known of calls beyond their own life: those that have ended, and one that was accepted before it arrived. */
import type { NotificationAction } from '../device/keepAliveBridge';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';

export const CALL_TOMBSTONE_TTL_MS = 120_000;
const ACCEPT_KEPT_MS = 8_000;
const ACCEPT_INTENTS = ['com.halvex.app.vell.ACTION_ACCEPT_CALL', 'com.halvex.app.a.ACTION_ACCEPT_CALL'];

export function createCallTombstones(now: () => number) {
  const tombstones = new Map<string, number>();
  const sweep = () => {
    for (const [id, at] of tombstones) if (now() - at > CALL_TOMBSTONE_TTL_MS) tombstones.delete(id);
  };
  return {
    markCallEnded(callId: string): void {
      sweep();
      if (callId) tombstones.set(callId, now());
    },
    isCallEnded(callId: string): boolean {
      sweep();
      return tombstones.has(callId);
    },
  };
}

export const isAcceptCallIntent = ({ action }: NotificationAction): boolean => ACCEPT_INTENTS.includes(action ?? '');

type Invited = { callId: string; peerDid: Did };

/** The call that the action names; without an id, that of its caller. */
const means = ({ callId, callerDid }: NotificationAction, call: Invited) =>
  (callId ? callId === call.callId : Boolean(callerDid)) && (!callerDid || sameDid(callerDid, call.peerDid));

/** The user has answered on the phone's notification; the invitation is still on its way. */
export function createPendingCallAccept(now: () => number) {
  let pending: { action: NotificationAction; at: number } | null = null;
  let last = '';

  return {
    /** False for an action that was taken before: the phone names its last one again and again. */
    isNew(action: NotificationAction): boolean {
      const text = JSON.stringify([action.action, action.callerDid, action.callId]);
      const isRepeat = text === last;
      last = text;
      return !isRepeat;
    },
    means,
    bufferPendingAccept(action: NotificationAction): void {
      pending = { action, at: now() };
    },
    /** True once, for the call that was meant. */
    checkAndConsumePendingAccept(call: Invited): boolean {
      if (!pending || !means(pending.action, call)) return false;
      const isFresh = now() - pending.at <= ACCEPT_KEPT_MS;
      pending = null;
      return isFresh;
    },
    clearPending(): void {
      pending = null;
    },
  };
}
