/** The signals by which two devices open a direct connection to each other. */

import { type Fields, readOneOf, readText, readTime } from '../../foundation/readers';
import type { Time } from '../../foundation/records';
import { readCandidate } from './callSignal';
import { encodeControl } from './encodeControl';

const DIRECT_CONNECTION_SIGNAL_ACTIONS = ['offer', 'answer', 'ice', 'ping', 'pong', 'close'] as const;

export type DirectSignal = {
  kind: 'p2p_direct';
  action: (typeof DIRECT_CONNECTION_SIGNAL_ACTIONS)[number];
  sessionId: string;
  sdp?: string;
  candidate?: RTCIceCandidateInit;
  timestamp?: Time;
};

export const encodeP2pDirectControl = (signal: Omit<DirectSignal, 'kind'>): string =>
  encodeControl('p2p_direct', {
    act: signal.action,
    sid: signal.sessionId.slice(0, 64),
    sdp: signal.sdp || undefined,
    ice: signal.candidate ?? undefined,
    ts: signal.timestamp || undefined,
  });

export function parseDirectSignal(fields: Fields): DirectSignal | null {
  const [action, sessionId] = [readOneOf(fields.act, DIRECT_CONNECTION_SIGNAL_ACTIONS), readText(fields.sid)];
  if (!action || !sessionId) return null;
  return {
    kind: 'p2p_direct',
    action,
    sessionId,
    sdp: readText(fields.sdp),
    candidate: readCandidate(fields.ice),
    timestamp: readTime(fields.ts),
  };
}
