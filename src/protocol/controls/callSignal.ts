/** The signals by which two devices begin, change and end a call. */

import { type Fields, readFields, readOneOf, readText, readTime, readWhole } from '../../foundation/readers';
import type { Time } from '../../foundation/records';
import { encodeControl } from './encodeControl';
import type { CallMode } from './localNotices';

const CALL_SIGNAL_ACTIONS = ['invite', 'answer', 'reject', 'cancel', 'hangup', 'busy', 'ice', 'renegotiate'] as const;

export type CallSignal = {
  kind: 'call';
  action: (typeof CALL_SIGNAL_ACTIONS)[number];
  callId: string;
  mode?: CallMode;
  sdp?: string;
  candidate?: RTCIceCandidateInit;
  ts?: Time;
  renegotiateType?: 'offer' | 'answer';
};

/** Reads a WebRTC network candidate; undefined if it is invalid. */
export function readCandidate(value: unknown): RTCIceCandidateInit | undefined {
  const fields = readFields(value);
  const candidate = readText(fields?.candidate);
  if (!fields || candidate === undefined) return undefined;
  return {
    candidate,
    sdpMid: readText(fields.sdpMid) ?? null,
    sdpMLineIndex: readWhole(fields.sdpMLineIndex) ?? null,
    usernameFragment: readText(fields.usernameFragment) ?? null,
  };
}

export const encodeCallControl = (signal: Omit<CallSignal, 'kind'>): string =>
  encodeControl('call', {
    a: signal.action,
    cid: signal.callId,
    mode: signal.mode,
    sdp: signal.sdp || undefined,
    ice: signal.candidate ?? undefined,
    ts: signal.ts,
    ren: signal.renegotiateType,
  });

/** The unencrypted fields on the envelope of a call signal. The gateway wakes the receiver's device only for an invitation. */
export function callEnvelopeFields({ action, callId, mode = 'audio' }: Omit<CallSignal, 'kind'>, now: number) {
  const isInvite = action === 'invite';
  const fields = { kind: 'call', call_id: callId, call_action: action, timestamp: now, ts: now };
  return { ...fields, is_call: isInvite, notify: isInvite, ...(isInvite && { mode }) };
}

export function parseCallSignal(fields: Fields): CallSignal | null {
  const [action, callId] = [readOneOf(fields.a, CALL_SIGNAL_ACTIONS), readText(fields.cid)];
  if (!action || !callId) return null;
  return {
    kind: 'call',
    action,
    callId,
    mode: readOneOf(fields.mode, ['audio', 'video']),
    sdp: readText(fields.sdp),
    candidate: readCandidate(fields.ice),
    ts: readTime(fields.ts),
    renegotiateType: readOneOf(fields.ren, ['offer', 'answer']),
  };
}
