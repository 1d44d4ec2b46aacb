/**
 * Reads the gateway's frames and calls the right callback for each. A field of the wrong type counts as missing. Malformed and unknown
 * frames are ignored.
 */
import type { GatewayTime } from '../foundation/clock';
import {
  type Fields,
  parseFields,
  readAsText,
  readDid,
  readFields,
  readGroupId,
  readList,
  readNumber,
  readText,
  readTime,
  readWhole,
} from '../foundation/readers';
import type { AuthProof, PresenceState, Time } from '../foundation/records';
import type { MeetSignal } from './connectionRequest';
import type { GatewayCallbacks } from './gatewayCallbacks';
import { readDelivery } from './readDelivery';
import type { GatewayEvent, GroupCommit, GroupRefusal, InboundDelivery, PeerPresence } from './wire';

export type AuthSigner = (challenge: string, gatewayDid: string, ts: number) => Promise<AuthProof>;

/**
 * The gateway's answer to a heartbeat. `refused` has the ids of envelopes that the gateway has refused, for example because a mailbox is
 * full. `taken` says when the gateway accepted each message or important signal.
 */
export type Pong = {
  clientTimestamp: number;
  gatewayTime?: GatewayTime;
  refused: readonly string[];
  taken: ReadonlyMap<string, Time>;
};

/** Events that the gateway connection handles itself. All others go to the app's callbacks. */
export type GatewayEventContext = {
  callbacks: GatewayCallbacks;
  authSigner: AuthSigner | null;
  /** The gateway tells its time in the first frame of each connection. */
  onGatewayTime(time: GatewayTime): void;
  onAuthChallenge(proof: AuthProof): void;
  onAuthOk(token: string): void;
  onPong(pong: Pong): void;
  onIncomingMessage(delivery: InboundDelivery): void;
  onBlobStored(cid: string, sha256?: string): void;
  onBlobRejected(reason: string, sha256?: string): void;
  /** The gateway is still receiving a large frame from this device. */
  onReceiving(): void;
  onRateLimited(sha256?: string): void;
  onMeet(signal: MeetSignal): void;
};

const MAX_ENTRIES_READ_PER_LIST_FROM_GATEWAY = 10_000;
const textOf = (value: unknown) => readAsText(value) ?? '';
const didOf = (value: unknown) => readDid(value) ?? '';

function readCommit(value: unknown): GroupCommit | null {
  const data = readFields(value);
  const group_id = readGroupId(data?.group_id);
  const seq = readWhole(data?.seq);
  const payload_hex = readText(data?.payload_hex);
  if (!data || !group_id || seq === undefined || payload_hex === undefined) return null;
  const [term, taken_at, former_at] = [readWhole(data.term), readTime(data.taken_at), readTime(data.former_at)];
  return { group_id, seq, term, sender_did: readDid(data.sender_did), payload_hex, taken_at, former_at };
}

function readTaken(value: unknown): [string, Time] | null {
  const [id, takenAt] = Array.isArray(value) ? [readText(value[0]), readTime(value[1])] : [];
  return id !== undefined && takenAt ? [id, takenAt] : null;
}

function readPresence(value: unknown): PeerPresence | null {
  const entry = readFields(value);
  const did = didOf(entry?.did).toLowerCase();
  const state = textOf(entry?.state) as PresenceState;
  return did && state ? { did, state } : null;
}

function readGatewayTime({ ts, isDoubted, earliest }: Fields): GatewayTime | undefined {
  const time = readTime(ts);
  return time ? { ts: time, ...(isDoubted === true && { isDoubted, earliest: readTime(earliest) }) } : undefined;
}

type Handler = (frame: Fields, context: GatewayEventContext) => void | Promise<void>;

const handlers: { [E in GatewayEvent['event']]: Handler } = {
  async AUTH_CHALLENGE(frame, context) {
    const { challenge, gateway_did } = frame;
    const time = readGatewayTime(frame);
    if (time) context.onGatewayTime(time);
    const proof = await context.authSigner?.(textOf(challenge), textOf(gateway_did), time?.ts ?? 0);
    if (proof) context.onAuthChallenge(proof);
  },
  AUTH_OK: ({ daemon_token }, context) => context.onAuthOk(readText(daemon_token) ?? ''),
  AUTH_FAIL: ({ reason }) => console.warn('[GatewayClient] auth failed', reason),
  HEARTBEAT_PONG: (frame, context) =>
    context.onPong({
      clientTimestamp: readTime(frame.client_timestamp) ?? 0,
      gatewayTime: readGatewayTime(frame),
      refused: readList(frame.refused, MAX_ENTRIES_READ_PER_LIST_FROM_GATEWAY, (id) => readText(id)) ?? [],
      taken: new Map(readList(frame.taken, MAX_ENTRIES_READ_PER_LIST_FROM_GATEWAY, readTaken)),
    }),

  INCOMING_MESSAGE({ data }, context) {
    const delivery = readDelivery(data);
    if (delivery) context.onIncomingMessage(delivery);
  },

  ONLINE_PEERS({ peers, presence }, { callbacks }) {
    const onlineDids = readList(peers, MAX_ENTRIES_READ_PER_LIST_FROM_GATEWAY, readDid) ?? [];
    const states = readList(presence, MAX_ENTRIES_READ_PER_LIST_FROM_GATEWAY, readPresence) ?? [];
    callbacks.onPeersUpdate?.(onlineDids, states.length ? states : onlineDids.map((did) => ({ did, state: 'online' })));
  },
  PEER_ONLINE: ({ did }, { callbacks }) => callbacks.onPeerOnline?.(didOf(did)),
  PEER_OFFLINE: ({ did }, { callbacks }) => callbacks.onPeerOffline?.(didOf(did)),

  GROUP_COMMIT({ data }, { callbacks }) {
    const commit = readCommit(data);
    if (commit) callbacks.onGroupCommit?.(commit);
  },
  GROUP_SYNC: ({ group_id, latest_seq, commits }, { callbacks }) =>
    callbacks.onGroupSync?.({
      group_id: readGroupId(group_id) ?? '',
      latest_seq: readWhole(latest_seq) ?? 0,
      commits: readList(commits, MAX_ENTRIES_READ_PER_LIST_FROM_GATEWAY, readCommit) ?? [],
    }),

  GROUP_REFUSED: ({ group_id, reason }, { callbacks }) =>
    callbacks.onGroupRefused?.({
      group_id: readGroupId(group_id) ?? '',
      reason: textOf(reason) as GroupRefusal['reason'],
    }),

  BUNDLE_STORED: ({ did }, { callbacks }) => callbacks.onBundleStored?.(didOf(did)),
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

  MULTI_SESSION_CONFLICT: ({ active_count }, { callbacks }) => callbacks.onDevices?.(readWhole(active_count) || 2),
  MULTI_SESSION_OVER: ({ silent_ms }, { callbacks }) => callbacks.onDevices?.(1, readNumber(silent_ms)),
  OFFLINE_QUEUED({ recipient_did, wake_id }, { callbacks }) {
    const recipientDid = didOf(recipient_did);
    const wakeId = textOf(wake_id);
    if (recipientDid && wakeId) callbacks.onOfflineQueued?.({ recipientDid, wakeId });
  },
  MAILBOX_FULL({ recipient_did, dropped, stored }, { callbacks }) {
    const recipientDid = didOf(recipient_did).trim();
    if (recipientDid)
      callbacks.onMailboxFull?.({ recipientDid, dropped: readWhole(dropped) ?? 0, stored: Boolean(stored) });
  },
};

/**
 * Handles one frame of the gateway. The answer to a login challenge is sent later, because signing it takes time. All other frames take
 * effect before the next frame is read. Never throws.
 */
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
