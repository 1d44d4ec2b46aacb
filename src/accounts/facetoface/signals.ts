/** The signals by which two devices set up a direct connection, and the channels that carry them. Any signal may get lost. */
import { sha256Hex } from '../../foundation/bytes';
import { createQueue } from '../../foundation/queues';
import { readFields, readFilledText, readText } from '../../foundation/readers';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import type { GatewayClient } from '../../gateway/GatewayClient';
import { decryptSyncText, encryptSyncText, type QuorSyncPairingInfo } from './pairing';

export type QuorSyncSignal = { pairId: string } & (
  | { type: 'offer' | 'answer'; sdp: { type: 'offer' | 'answer'; sdp: string } }
  | { type: 'candidate'; candidate: RTCIceCandidateInit }
  | { type: 'receiver_ready' }
);

declare module '../../foundation/windowEvents' {
  interface WindowEvents {
    /** A signal that this device sends to set up a direct connection for moving an account. */
    'quorsync:signal': QuorSyncSignal;
  }
}

export type SignalPort = {
  post(signal: QuorSyncSignal): void;
  /** Calls `hear` for each message from the other device, before the message is validated. */
  onMessage(hear: (message: unknown) => void): void;
  close(): void;
};

export function readSignal(value: unknown): QuorSyncSignal | null {
  const fields = readFields(value);
  const pairId = readText(fields?.pairId);
  if (!fields || !pairId) return null;
  if (fields.type === 'receiver_ready') return { type: fields.type, pairId };
  if (fields.type === 'offer' || fields.type === 'answer') {
    const sdp = readFilledText(readFields(fields.sdp)?.sdp);
    return sdp ? { type: fields.type, sdp: { type: fields.type, sdp }, pairId } : null;
  }
  const candidate = fields.type === 'candidate' && readFields(fields.candidate);
  return candidate ? { type: 'candidate', candidate, pairId } : null;
}

/**
 * Returns a list with a channel that carries signals between two tabs of this browser. The list is empty if the browser has no
 * `BroadcastChannel`.
 */
export function tabSignals(pairId: string): SignalPort[] {
  if (typeof BroadcastChannel === 'undefined') return [];
  const channel = new BroadcastChannel(`quorsync_signal_${pairId}`);
  return [
    {
      post(signal) {
        channel.postMessage(signal);
        dispatchWindowEvent('quorsync:signal', signal);
      },
      onMessage(hear) {
        channel.onmessage = ({ data }) => hear(data);
      },
      close: () => channel.close(),
    },
  ];
}

/** Carries encrypted signals between two devices through the gateway, which only learns that they are connecting. */
export function gatewaySignals(
  gateway: Pick<GatewayClient, 'joinMeeting'>,
  { pairId, sessionSecret }: QuorSyncPairingInfo,
): SignalPort {
  const [nextOut, nextIn] = [createQueue(), createQueue()];
  let hear: (message: unknown) => void = () => {};
  const meeting = gateway.joinMeeting(sha256Hex(pairId), (data) => {
    nextIn(async () => hear(JSON.parse(await decryptSyncText(data, sessionSecret)))).catch(() => {
      // Ignore this signal, because its sender does not know the secret in the QR code.
    });
  });
  return {
    post: (signal) =>
      void nextOut(async () => meeting.send(await encryptSyncText(JSON.stringify(signal), sessionSecret))).catch(
        (error) => console.warn('[QuorSync] signal not sent:', error),
      ),
    onMessage(listener) {
      hear = listener;
    },
    close: meeting.leave,
  };
}
