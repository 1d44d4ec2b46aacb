/** What a tab asks of whoever holds the connection: itself, or the leading tab, to which it crosses in this form. */
import type { Did, GroupId, PrekeyBundle } from '../foundation/records';
import type { GatewayAction, RelayEnvelope } from './wire';

/**
 * What must reach the gateway, be it by a later connection or another tab. `recorded`: the sender has a record of its own, so
 * while not logged in it is refused instead of queued.
 */
export type MailRequest =
  | { kind: 'relay'; envelope: RelayEnvelope; recorded?: true }
  | { kind: 'fanout'; recipients: readonly Did[]; envelope: RelayEnvelope; recorded?: true }
  | { kind: 'publish_bundle'; bundle: PrekeyBundle; recorded?: undefined };

/** Sent at once or not at all. */
export type PromptRequest =
  | { kind: 'group_commit'; groupId: GroupId; epoch: number; payloadHex: string }
  | { kind: 'group_sync'; groupId: GroupId; afterSeq: number; isShort?: boolean }
  | ({ kind: 'meet' } & MeetSignal);

/** Between devices that know the same id, and perhaps nothing else of each other. */
export type MeetSignal = { meeting: string; data: string };

export type ConnectionRequest =
  | MailRequest
  | PromptRequest
  | { kind: 'put_blob'; dataB64: string }
  | { kind: 'saved'; deliveryIds: readonly string[] }
  | { kind: 'withdraw'; envelopeIds: readonly string[] };

/** Whether the gateway has it: the time at which it took it, or true where that is not known. */
export type Accepted = boolean | number;

/** `settle` is called once. */
export type Mail = { request: MailRequest; settle?: (accepted: Accepted) => void };

const MOST_RECIPIENTS = 50;

/** Empty for what is no envelope. */
export const envelopeIdOf = (request: ConnectionRequest): string =>
  'envelope' in request ? String(request.envelope.id) : '';

const withNotify = (envelope: RelayEnvelope) => {
  const notify = envelope.notify !== false;
  return { envelope: { ...envelope, notify }, notify };
};

export function frameOf(request: MailRequest | PromptRequest): GatewayAction {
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

/** A long list of recipients takes several frames; the gateway has the mail once it has the last of them. */
export function splitFanout(mail: Mail): Mail[] {
  const { request, settle } = mail;
  if (request.kind !== 'fanout' || request.recipients.length <= MOST_RECIPIENTS) return [mail];
  const parts: Mail[] = [];
  for (let i = 0; i < request.recipients.length; i += MOST_RECIPIENTS)
    parts.push({ request: { ...request, recipients: request.recipients.slice(i, i + MOST_RECIPIENTS) } });
  parts.at(-1)!.settle = settle;
  return parts;
}
