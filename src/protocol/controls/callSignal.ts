/** What two devices say to each other to set up, change and end a call. */

import { type Fields, readFields, readOneOf, readText, readTime, readWhole } from '../../foundation/readers';
import type { Time } from '../../foundation/records';
import { encodeControl } from './encodeControl';
import type { CallMode } from './localNotices';

const ACTIONS = ['invite', 'answer', 'reject', 'cancel', 'hangup', 'busy', 'ice', 'renegotiate'] as const;

export type CallSignal = {
  kind: 'call';
  action: (typeof ACTIONS)[number];
  callId: string;
  mode?: CallMode;
  sdp?: string;
  candidate?: RTCIceCandidateInit;
  ts?: Time;
  renegotiateType?: 'offer' | 'answer';
};

/** The fields of a network candidate; a value that is none gives nothing. */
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

/** What stands in the clear on its envelope. Only an invitation wakes anybody. */
export function callEnvelopeFields({ action, callId, mode = 'audio' }: Omit<CallSignal, 'kind'>, now: number) {
  const isInvite = action === 'invite';
  const fields = { kind: 'call', call_id: callId, call_action: action, timestamp: now, ts: now };
  return { ...fields, is_call: isInvite, notify: isInvite, ...(isInvite && { mode }) };
}

export function parseCallSignal(fields: Fields): CallSignal | null {
  const [action, callId] = [readOneOf(fields.a, ACTIONS), readText(fields.cid)];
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
