/** Turns one frame of the gateway into one call. A field of the wrong kind counts as missing; a frame without sense is ignored. */
import {
  type Fields,
  parseFields,
  readAsText,
  readBoolean,
  readFields,
  readList,
  readNumber,
  readText,
} from '../foundation/readers';
import type { AuthProof, PresenceState } from '../foundation/records';
import type { MeetSignal } from './connectionRequest';
import type { GatewayCallbacks } from './gatewayCallbacks';
import type { GatewayEvent, GroupCommit, GroupRefusal, InboundDelivery, PeerPresence, RelayEnvelope } from './wire';

export type AuthSigner = (challenge: string, gatewayDid: string, ts: number) => Promise<AuthProof>;

/** `refused` are the ids of envelopes for which the gateway had no room, `taken` says of messages when it took them. */
export type Pong = {
  clientTimestamp: number;
  gatewayTime?: number;
  refused: readonly string[];
  taken: ReadonlyMap<string, number>;
};

/** What the connection does itself; the rest goes straight to the app's callbacks. */
export type GatewayEventContext = {
  callbacks: GatewayCallbacks;
  authSigner: AuthSigner | null;
  /** The first word on a connection tells the gateway's time. */
  onGatewayTime(time: number): void;
  onAuthChallenge(proof: AuthProof): void;
  onAuthOk(token: string): void;
  onPong(pong: Pong): void;
  onIncomingMessage(delivery: InboundDelivery): void;
  onBlobStored(cid: string, sha256?: string): void;
  onBlobRejected(reason: string, sha256?: string): void;
  /** The gateway is still taking in what was written. */
  onReceiving(): void;
  onRateLimited(sha256?: string): void;
  onMeet(signal: MeetSignal): void;
};

const MOST_ENTRIES = 10_000;
const textOf = (value: unknown) => readAsText(value) ?? '';

function readCommit(value: unknown): GroupCommit | null {
  const data = readFields(value);
  const group_id = readText(data?.group_id);
  const seq = readNumber(data?.seq);
  const payload_hex = readText(data?.payload_hex);
  if (!data || !group_id || seq === undefined || payload_hex === undefined) return null;
  const [term, taken_at] = [readNumber(data.term), readNumber(data.taken_at)];
  return { group_id, seq, term, sender_did: readText(data.sender_did), payload_hex, taken_at };
}

function readTaken(value: unknown): [string, number] | null {
  const [id, takenAt] = Array.isArray(value) ? [readText(value[0]), readNumber(value[1])] : [];
  return id !== undefined && takenAt ? [id, takenAt] : null;
}

function readPresence(value: unknown): PeerPresence | null {
  const entry = readFields(value);
  const did = textOf(entry?.did).toLowerCase();
  const state = textOf(entry?.state) as PresenceState;
  return did && state ? { did, state } : null;
}

type Handler = (frame: Fields, context: GatewayEventContext) => void | Promise<void>;

const handlers: { [E in GatewayEvent['event']]: Handler } = {
  async AUTH_CHALLENGE({ challenge, gateway_did, ts }, context) {
    const time = readNumber(ts) ?? 0;
    if (time) context.onGatewayTime(time);
    const proof = await context.authSigner?.(textOf(challenge), textOf(gateway_did), time);
    if (proof) context.onAuthChallenge(proof);
  },
  AUTH_OK: ({ daemon_token }, context) => context.onAuthOk(readText(daemon_token) ?? ''),
  AUTH_FAIL: ({ reason }) => console.warn('[GatewayClient] auth failed', reason),
  HEARTBEAT_PONG: ({ client_timestamp, ts, refused, taken }, context) =>
    context.onPong({
      clientTimestamp: readNumber(client_timestamp) ?? 0,
      gatewayTime: readNumber(ts),
      refused: readList(refused, MOST_ENTRIES, (id) => readText(id)) ?? [],
      taken: new Map(readList(taken, MOST_ENTRIES, readTaken)),
    }),

  INCOMING_MESSAGE({ data }, context) {
    const delivery = readFields(data);
    if (!delivery) return;
    context.onIncomingMessage({
      // The envelope alone will do.
      envelope: (readFields(delivery.envelope) ?? delivery) as RelayEnvelope,
      relayed_at: readNumber(delivery.relayed_at) ?? 0,
      delivery_id: readText(delivery.delivery_id),
    });
  },

  ONLINE_PEERS({ peers, presence }, { callbacks }) {
    const onlineDids = readList(peers, MOST_ENTRIES, readAsText) ?? [];
    const states = readList(presence, MOST_ENTRIES, readPresence) ?? [];
    callbacks.onPeersUpdate?.(onlineDids, states.length ? states : onlineDids.map((did) => ({ did, state: 'online' })));
  },
  PEER_ONLINE: ({ did }, { callbacks }) => callbacks.onPeerOnline?.(textOf(did)),
  PEER_OFFLINE: ({ did }, { callbacks }) => callbacks.onPeerOffline?.(textOf(did)),

  GROUP_COMMIT({ data }, { callbacks }) {
    const commit = readCommit(data);
    if (commit) callbacks.onGroupCommit?.(commit);
  },
  GROUP_SYNC: ({ group_id, latest_seq, commits, takes_all }, { callbacks }) =>
    callbacks.onGroupSync?.({
      group_id: textOf(group_id),
      latest_seq: readNumber(latest_seq) ?? 0,
      commits: readList(commits, MOST_ENTRIES, readCommit) ?? [],
      takes_all: readBoolean(takes_all),
    }),

  GROUP_REFUSED: ({ group_id, reason }, { callbacks }) =>
    callbacks.onGroupRefused?.({ group_id: textOf(group_id), reason: textOf(reason) as GroupRefusal['reason'] }),

  BUNDLE_STORED: ({ did }, { callbacks }) => callbacks.onBundleStored?.(textOf(did)),
  BUNDLE_REJECTED({ reason }, { callbacks }) {
    console.warn('[GatewayClient] bundle rejected', reason);
    callbacks.onBundleRejected?.(readAsText(reason) ?? 'rejected');
  },

  BLOB_STORED({ cid, sha256 }, context) {
    const id = textOf(cid);
    if (id) context.onBlobStored(id, readText(sha256));
    else context.onBlobRejected('', readText(sha256));
  },
  BLOB_REJECTED: ({ reason, sha256 }, context) => context.onBlobRejected(textOf(reason), readText(sha256)),
  RATE_LIMITED: ({ sha256 }, context) => context.onRateLimited(readText(sha256)),
  RECEIVING: (_, context) => context.onReceiving(),
  MEET: ({ id, data }, context) => context.onMeet({ meeting: textOf(id), data: textOf(data) }),

  MULTI_SESSION_CONFLICT: ({ active_count }, { callbacks }) => callbacks.onDevices?.(Number(active_count) || 2),
  MULTI_SESSION_OVER: ({ silent_ms }, { callbacks }) => callbacks.onDevices?.(1, readNumber(silent_ms)),
  OFFLINE_QUEUED({ recipient_did, wake_id }, { callbacks }) {
    const recipientDid = textOf(recipient_did);
    const wakeId = textOf(wake_id);
    if (recipientDid && wakeId) callbacks.onOfflineQueued?.({ recipientDid, wakeId });
  },
  MAILBOX_FULL({ recipient_did, dropped, stored }, { callbacks }) {
    const recipientDid = textOf(recipient_did).trim();
    if (recipientDid)
      callbacks.onMailboxFull?.({ recipientDid, dropped: Number(dropped) || 0, stored: Boolean(stored) });
  },
};

/** Synchronous but for the signer, so that a frame already meets what the one before it changed. Never fails. */
export async function handleGatewayFrame(text: string, context: GatewayEventContext): Promise<void> {
  try {
    const frame = parseFields(text);
    if (!frame) throw new Error('not a JSON object');
    const event = textOf(frame.event);
    if (Object.hasOwn(handlers, event)) await handlers[event as GatewayEvent['event']](frame, context);
  } catch (error) {
    console.warn('[GatewayClient] parse error', error);
  }
}
