/** Remembers calls that have ended, and a call that the user accepted before its invitation arrived. */
import type { NotificationAction } from '../device/keepAliveBridge';
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';

/** How long the ids of ended calls are remembered, so that late signals do not make them ring again. */
export const CALL_TOMBSTONE_TTL_MS = 120_000;
/** After the user has accepted a call on its notification, its invitation has to arrive within this time. */
const MAX_WAIT_FOR_INVITATION_TO_ACCEPTED_CALL_MS = 8_000;
const ACCEPT_CALL_NOTIFICATION_ACTIONS = [
  'com.halvex.app.vell.ACTION_ACCEPT_CALL',
  'com.halvex.app.a.ACTION_ACCEPT_CALL',
];

export function createCallTombstones(now: () => number) {
  const tombstones = new Map<string, number>();
  const deleteExpired = () => {
    for (const [id, at] of tombstones) if (now() - at > CALL_TOMBSTONE_TTL_MS) tombstones.delete(id);
  };
  return {
    markCallEnded(callId: string): void {
      deleteExpired();
      if (callId) tombstones.set(callId, now());
    },
    isCallEnded(callId: string): boolean {
      deleteExpired();
      return tombstones.has(callId);
    },
  };
}

export const isAcceptCallIntent = ({ action }: NotificationAction): boolean =>
  ACCEPT_CALL_NOTIFICATION_ACTIONS.includes(action ?? '');

type Invited = { callId: string; peerDid: Did };

/**
 * Whether an action on the phone's notification is about this call. If the action has no call id, it matches any call from the person whom
 * it names.
 */
const isAboutCall = ({ callId, callerDid }: NotificationAction, call: Invited) =>
  (callId ? callId === call.callId : Boolean(callerDid)) && (!callerDid || sameDid(callerDid, call.peerDid));

/** Remembers that the user accepted a call on the phone's notification before the invitation reached the app. */
export function createPendingCallAccept(now: () => number) {
  let pending: { action: NotificationAction; at: number } | null = null;
  let last = '';

  return {
    /**
     * Returns false for an action on a notification that was handled before: the phone reports its last action again each time the app
     * opens.
     */
    isNew(action: NotificationAction): boolean {
      const text = JSON.stringify([action.action, action.callerDid, action.callId]);
      const isRepeat = text === last;
      last = text;
      return !isRepeat;
    },
    isAboutCall,
    bufferPendingAccept(action: NotificationAction): void {
      pending = { action, at: now() };
    },
    /** Returns true once, when the call arrives that the user has already accepted on the notification. */
    checkAndConsumePendingAccept(call: Invited): boolean {
      if (!pending || !isAboutCall(pending.action, call)) return false;
      const isFresh = now() - pending.at <= MAX_WAIT_FOR_INVITATION_TO_ACCEPTED_CALL_MS;
      pending = null;
      return isFresh;
    },
    clearPending(): void {
      pending = null;
    },
  };
}
