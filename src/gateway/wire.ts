/**
 * All frames between the app and the gateway, used by both. Each WebSocket message contains one JSON object. These are only types, so each
 * side must check what it receives.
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

/** An envelope as the sender's app made it. The gateway passes it on unchanged. */
export type RelayEnvelope =
  | CipherEnvelope
  | { type: 'GROUP_FANOUT'; sender_did: Did; notify?: boolean; [field: string]: unknown }
  | { type: 'FRIEND_REQUEST'; sender_did: Did; recipient_did: Did; notify?: boolean; [field: string]: unknown };

export type GatewayAction =
  /** `device` identifies the browser, so that several tabs count as one device. */
  | { action: 'Auth'; data: AuthProof & { device?: string } }
  /** `saved` has the ids of deliveries that the app has stored. The gateway keeps all others and sends them again. */
  | { action: 'Heartbeat'; data: { client_timestamp: number; saved: string[] } }
  | { action: 'Relay'; data: { envelope: RelayEnvelope; notify: boolean } }
  | { action: 'RelayFanout'; data: { recipients: Did[]; envelope: RelayEnvelope; notify: boolean } }
  | { action: 'PublishBundle'; data: { bundle: PrekeyBundle } }
  | { action: 'PutBlob'; data: { data_b64: string } }
  | { action: 'GroupCommit'; data: { group_id: GroupId; epoch: number; payload_hex: string } }
  /** With `is_short`, the gateway answers with fewer commits, so that messages get through on a slow connection. */
  | { action: 'GroupSync'; data: { group_id: GroupId; after_seq: number; is_short?: boolean } }
  /**
   * `allow`: people who may see the user's presence. `friends`: all other friends. They do not see it, but if the mailbox is full, messages
   * from them replace those from strangers, and calls from them ring while no page is open.
   */
  | { action: 'Presence'; data: { mode: PresenceMode; allow: Did[]; friends: Did[] } }
  | { action: 'ListOnline' }
  /**
   * Sends data to at most three other connections that have used the same id in the last ten minutes. `id` has 64 hex digits, `data` up to
   * 16 kB. Nothing is stored.
   */
  | { action: 'Meet'; data: { id: string; data: string } };

export type InboundDelivery = {
  envelope: RelayEnvelope;
  /** When the gateway accepted the envelope. Apps use this time instead of the sender's clock. */
  relayed_at: Time;
  /**
   * Set if the gateway did not trust its own clock when it accepted the envelope, so `relayed_at` may be wrong. The sender was told no
   * time. Both apps order the message by its id.
   */
  is_doubted?: true;
  /** The id of the delivery. Stays the same when the gateway sends it again. */
  delivery_id?: string;
};

export type GroupCommit = {
  group_id: GroupId;
  seq: number;
  term?: number;
  sender_did?: Did;
  payload_hex: string;
  /** When the gateway accepted the commit, by its own clock. */
  taken_at?: Time;
  /**
   * When the gateway accepted the previous commit of the group. Only set in `GROUP_COMMIT` frames. If an app has read another time for the
   * previous commit, the gateway has lost commits since.
   */
  former_at?: Time;
};
export type GroupSyncResult = { group_id: GroupId; latest_seq: number; commits: GroupCommit[] };
/**
 * Why the gateway refused a change of a group. `too many`: the user has changed this group too often recently. `vain`: the author has no
 * right to make this change, and older apps would stop reading the group's log at it. So the gateway does not store it. If the same commit
 * is sent twice, the second one gets no answer.
 */
export type GroupRefusal = { group_id: GroupId; reason: 'no room' | 'too many' | 'no member' | 'invalid' | 'vain' };
export type PeerPresence = { did: Did; state: PresenceState };

export type GatewayEvent =
  | ({ event: 'AUTH_CHALLENGE'; challenge: string; gateway_did: string } & GatewayTime)
  /** `protocol_version`: the protocol that this gateway understands. The app does not use it yet. */
  | { event: 'AUTH_OK'; did?: Did; daemon_token?: string; protocol_version?: number }
  | { event: 'AUTH_FAIL'; reason: string }
  | { event: 'BUNDLE_STORED'; did: Did }
  | { event: 'BUNDLE_REJECTED'; reason: string }
  /**
   * The answer to a heartbeat. `ts`: the gateway's time. `refused`: ids of envelopes that the gateway has not accepted; it has accepted all
   * others that were sent before the heartbeat. `taken`: when each message or important signal was first accepted. Those that were accepted
   * while the gateway did not trust its clock are missing in `taken`.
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
  /** `sha256` is the hash of the received bytes in hex. It shows to which upload the answer belongs. */
  | { event: 'BLOB_STORED'; cid: string; sha256?: string }
  | { event: 'BLOB_REJECTED'; reason: string; sha256?: string }
  | { event: 'RATE_LIMITED'; sha256?: string }
  /** The gateway is still receiving a large frame over a slow connection, so the app must not reconnect. */
  | { event: 'RECEIVING' }
  | { event: 'MEET'; id: string; data: string }
  | { event: 'MULTI_SESSION_CONFLICT'; active_count: number }
  /**
   * All other devices of the account have disconnected. `silent_ms`: how long ago the last one was heard, if it disappeared without closing
   * its connection.
   */
  | { event: 'MULTI_SESSION_OVER'; silent_ms?: number }
  | { event: 'OFFLINE_QUEUED'; recipient_did: Did; wake_id: string }
  | { event: 'MAILBOX_FULL'; recipient_did: Did; dropped: number; stored: boolean };

/** Exact texts by which the gateway refuses an upload for good: the sender's storage is used up, or the gateway's disk is full. */
export const UPLOAD_REFUSAL_TEXTS_IF_STORAGE_IS_FULL = {
  ofSender: 'your room for files is used up',
  ofGateway: 'the gateway has no room left',
} as const;
