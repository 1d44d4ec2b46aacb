/** What a tab can ask of the connection to the gateway. Tabs without a connection of their own send these requests to the leading tab. */
import type { Did, GroupId, PrekeyBundle } from '../foundation/records';
import type { GatewayAction, RelayEnvelope } from './wire';

/**
 * Requests that the client repeats until the gateway has them. While it is not logged in, it keeps them in memory for the next login. With
 * `recorded`, it refuses them instead: the calling code has stored the envelope on the disk and sends it again later.
 */
export type ReliableRequest =
  | { kind: 'relay'; envelope: RelayEnvelope; recorded?: true }
  | { kind: 'fanout'; recipients: readonly Did[]; envelope: RelayEnvelope; recorded?: true }
  | { kind: 'publish_bundle'; bundle: PrekeyBundle; recorded?: undefined };

/** Requests that the client sends immediately or refuses. It never keeps them for the next login. */
export type ImmediateRequest =
  | { kind: 'group_commit'; groupId: GroupId; epoch: number; payloadHex: string }
  | { kind: 'group_sync'; groupId: GroupId; afterSeq: number; isShort?: boolean }
  | ({ kind: 'meet' } & MeetSignal);

/** Data that devices exchange if they know the same secret id, for example when an account moves to a new phone. */
export type MeetSignal = { meeting: string; data: string };

export type ConnectionRequest =
  | ReliableRequest
  | ImmediateRequest
  | { kind: 'put_blob'; dataB64: string }
  | { kind: 'saved'; deliveryIds: readonly string[] }
  | { kind: 'withdraw'; envelopeIds: readonly string[] };

/**
 * False if the gateway has not accepted the request. Otherwise the time at which the gateway accepted it, or true if that time is unknown.
 */
export type Accepted = boolean | number;

/** A request, and the function `onResult`, which is called once with its result. */
export type PendingRequest = { request: ReliableRequest; onResult?: (accepted: Accepted) => void };

const MAX_RECIPIENTS_PER_FRAME_TO_GATEWAY = 50;

/** The id of the request's envelope. Empty if the request contains none. */
export const envelopeIdOf = (request: ConnectionRequest): string =>
  'envelope' in request ? String(request.envelope.id) : '';

const withNotify = (envelope: RelayEnvelope) => {
  const notify = envelope.notify !== false;
  return { envelope: { ...envelope, notify }, notify };
};

export function frameOf(request: ReliableRequest | ImmediateRequest): GatewayAction {
  switch (request.kind) {
    case 'relay':
      return { action: 'Relay', data: withNotify(request.envelope) };
    case 'fanout':
      return { action: 'RelayFanout', data: { recipients: [...request.recipients], ...withNotify(request.envelope) } };
    case 'publish_bundle':
      return { action: 'PublishBundle', data: { bundle: request.bundle } };
    case 'group_commit':
      return {
        action: 'GroupCommit',
        data: { group_id: request.groupId, epoch: request.epoch, payload_hex: request.payloadHex },
      };
    case 'group_sync':
      return {
        action: 'GroupSync',
        data: { group_id: request.groupId, after_seq: request.afterSeq, is_short: request.isShort },
      };
    case 'meet':
      return { action: 'Meet', data: { id: request.meeting, data: request.data } };
  }
}

export const cleanRecipients = (recipients: readonly Did[]): Did[] => [
  ...new Set(recipients.map((did) => did.trim()).filter(Boolean)),
];

/**
 * Splits an envelope with many recipients into several frames, each for some of them. The request is confirmed when the
 * gateway has the last frame.
 */
export function splitFanout(pending: PendingRequest): PendingRequest[] {
  const { request, onResult } = pending;
  if (request.kind !== 'fanout' || request.recipients.length <= MAX_RECIPIENTS_PER_FRAME_TO_GATEWAY) return [pending];
  const parts: PendingRequest[] = [];
  for (let i = 0; i < request.recipients.length; i += MAX_RECIPIENTS_PER_FRAME_TO_GATEWAY)
    parts.push({
      request: { ...request, recipients: request.recipients.slice(i, i + MAX_RECIPIENTS_PER_FRAME_TO_GATEWAY) },
    });
  parts.at(-1)!.onResult = onResult;
  return parts;
}
