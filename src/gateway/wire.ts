/**
 * Every frame between client and gateway, shared by both. One WebSocket text message holds one JSON object.
 * Types only: each side reads what it receives through checks of its own.
 */
import type { GatewayTime } from '../foundation/clock';
import type {
  AuthProof,
  CipherEnvelope,
  Did,
  GroupId,
  PrekeyBundle,
  PresenceMode,
  PresenceState,
  Time,
} from '../foundation/records';

/** Whatever a relay request carries; the gateway passes it on unchanged. */
export type RelayEnvelope =
  | CipherEnvelope
  | { type: 'GROUP_FANOUT'; sender_did: Did; notify?: boolean; [field: string]: unknown }
  | { type: 'FRIEND_REQUEST'; sender_did: Did; recipient_did: Did; notify?: boolean; [field: string]: unknown };

export type GatewayAction =
  /** `device` is the same for all tabs of a browser, which are no second place to be logged in. */
  | { action: 'Auth'; data: AuthProof & { device?: string } }
  /** `saved` names deliveries whose rows are stored: the gateway keeps the others and sends them again. */
  | { action: 'Heartbeat'; data: { client_timestamp: number; saved: string[] } }
  | { action: 'Relay'; data: { envelope: RelayEnvelope; notify: boolean } }
  | { action: 'RelayFanout'; data: { recipients: Did[]; envelope: RelayEnvelope; notify: boolean } }
  | { action: 'PublishBundle'; data: { bundle: PrekeyBundle } }
  | { action: 'PutBlob'; data: { data_b64: string } }
  | { action: 'GroupCommit'; data: { group_id: GroupId; epoch: number; payload_hex: string } }
  /** `is_short`: a short answer, which leaves room for mail on a slow line. */
  | { action: 'GroupSync'; data: { group_id: GroupId; after_seq: number; is_short?: boolean } }
  /** `friends`: those besides `allow`. They see nothing, but find room in a full mailbox, and ring when no page is open. */
  | { action: 'Presence'; data: { mode: PresenceMode; allow: Did[]; friends: Did[] } }
  | { action: 'ListOnline' }
  /**
   * The other connections hear it that named the same id in the last ten minutes, three at most. `id` has 64 hex
   * digits, `data` up to 16 kB. It is never stored.
   */
  | { action: 'Meet'; data: { id: string; data: string } };

export type InboundDelivery = {
  envelope: RelayEnvelope;
  /** When the gateway accepted it: the clock for everything that arrives. */
  relayed_at: Time;
  /** The gateway doubted its clock then. So its sender was told no time either, and a text stands by its id on both sides. */
  is_doubted?: true;
  /** The same on every repeat. */
  delivery_id?: string;
};

export type GroupCommit = {
  group_id: GroupId;
  seq: number;
  term?: number;
  sender_did?: Did;
  payload_hex: string;
  /** When it was taken, by the gateway's clock. */
  taken_at?: Time;
  /** When the commit before it was taken, if this one comes alone. A member may have read another one there, which the gateway has lost. */
  former_at?: Time;
};
export type GroupSyncResult = { group_id: GroupId; latest_seq: number; commits: GroupCommit[] };
/**
 * A change that the log does not take, or not now. `too many`: the user has changed this group too often of late. `vain`: it would change
 * nothing, and older apps would stop reading there. One that comes again, or that others have handed in before, has no answer.
 */
export type GroupRefusal = { group_id: GroupId; reason: 'no room' | 'too many' | 'no member' | 'invalid' | 'vain' };
export type PeerPresence = { did: Did; state: PresenceState };

export type GatewayEvent =
  | ({ event: 'AUTH_CHALLENGE'; challenge: string; gateway_did: string } & GatewayTime)
  /** `protocol_version`: what this gateway understands. Nothing asks for it yet. */
  | { event: 'AUTH_OK'; did?: Did; daemon_token?: string; protocol_version?: number }
  | { event: 'AUTH_FAIL'; reason: string }
  | { event: 'BUNDLE_STORED'; did: Did }
  | { event: 'BUNDLE_REJECTED'; reason: string }
  /**
   * `ts` is the gateway's own time, `refused` the ids of envelopes that nobody will get: all others since the last one are there.
   * `taken` says of messages when the gateway took them, which may have been before they came once more. It lacks those that were taken while
   * the gateway doubted its clock.
   */
  | ({
      event: 'HEARTBEAT_PONG';
      client_timestamp: number;
      refused?: string[];
      taken?: [id: string, takenAt: number][];
    } & Partial<GatewayTime>)
  | { event: 'INCOMING_MESSAGE'; data: InboundDelivery }
  | { event: 'ONLINE_PEERS'; peers: Did[]; presence?: PeerPresence[] }
  | { event: 'PEER_ONLINE'; did: Did }
  | { event: 'PEER_OFFLINE'; did: Did }
  | { event: 'GROUP_COMMIT'; data: GroupCommit }
  | ({ event: 'GROUP_SYNC' } & GroupSyncResult)
  | ({ event: 'GROUP_REFUSED' } & GroupRefusal)
  /** `sha256` (hex, of the received bytes) tells which upload a blob answer belongs to. */
  | { event: 'BLOB_STORED'; cid: string; sha256?: string }
  | { event: 'BLOB_REJECTED'; reason: string; sha256?: string }
  | { event: 'RATE_LIMITED'; sha256?: string }
  /** A large frame is still coming in over a slow line: neither side is gone. */
  | { event: 'RECEIVING' }
  | { event: 'MEET'; id: string; data: string }
  | { event: 'MULTI_SESSION_CONFLICT'; active_count: number }
  /** The other devices of the account have left. One that vanished without a word was gone for some time already. */
  | { event: 'MULTI_SESSION_OVER'; silent_ms?: number }
  | { event: 'OFFLINE_QUEUED'; recipient_did: Did; wake_id: string }
  | { event: 'MAILBOX_FULL'; recipient_did: Did; dropped: number; stored: boolean };

/** Why an upload is refused for good, word for word: the sender's share of the gateway's disk is full, or the disk itself. */
export const NO_ROOM = {
  ofSender: 'your room for files is used up',
  ofGateway: 'the gateway has no room left',
} as const;
