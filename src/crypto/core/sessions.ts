/**
 * The sessions between this device and one other person, up to twelve, and the ids of the latest messages. There can be
 * several, because first messages and resets may cross, get lost or arrive late, and messages on each of these sessions
 * must stay readable.
 */
import { type Bytes, fromUtf8, utf8 } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import type { Bundle } from './bundle';
import { keyAndNonceOf } from './chain';
import {
  bytes,
  count,
  failAsUnreadable,
  list,
  oneOf,
  optional,
  personDid,
  REQUIRED_CIPHER_SUITE,
  record,
  suite,
  type Value,
} from './codec';
import { frame } from './frame';
import { acceptHandshake, openHandshake, tagOf } from './handshake';
import type { Identity } from './identity';
import { addOpened, openedCodec } from './openedMessages';
import { isWithin, type OneTimeKey, type Prekeys } from './prekeys';
import { equal, open, type RandomBytes, seal } from './primitives';
import { headerCodec, keyToOpen, nextToSend, ratchetCodec, ratchetOfA, ratchetOfB } from './ratchet';

const MESSAGE_KEY_DERIVATION_LABEL = 'halvex/dr/msg/1';
const MAX_ENCRYPTION_SESSIONS_PER_PEER = 12;
const MAX_REMEMBERED_MESSAGE_IDS_PER_PEER = 256;
const MIN_UNANSWERED_MESSAGES_BEFORE_REPLACING_STUCK_ENCRYPTION_SESSION = 10;
/** Closed encryption sessions are kept for 30 days, because an envelope may wait that long in a mailbox. */
const CLOSED_ENCRYPTION_SESSION_LIFETIME_MS = 30 * 86_400_000;

const session = record({
  transcript: bytes(32),
  /** The handshake data, sent with every message until the peer's first answer shows that they have the session. */
  opening: optional(bytes()),
  /** When the session was closed. A closed session encrypts nothing, but still decrypts. */
  closedAt: optional(count),
  ratchet: ratchetCodec,
});
type Session = Value<typeof session>;

export const peerCodec = record({
  /** The sessions with this person. The one that was used last is at the end. */
  sessions: list(session),
  opened: openedCodec,
});
export type Peer = Value<typeof peerCodec>;
export const noSessions: Peer = { sessions: [], opened: '' };

export const envelopeCodec = record({
  suite,
  type: oneOf('MESSAGE', 'PREKEY_MESSAGE', 'SESSION_RESET'),
  sender_did: personDid,
  recipient_did: personDid,
  id: bytes(16),
  /** The first 8 bytes of the hash that identifies the session. The receiver of a message finds the session by them. */
  s: bytes(8),
  h: headerCodec,
  hs: optional(bytes()),
  ct: bytes(),
});
export type Envelope = Value<typeof envelopeCodec>;

/**
 * The session that encrypts new messages: the last open one in the list. A session moves to the end of the list when it begins, and each
 * time it decrypts a message. So the last session is one that the other device still has. If both devices use different sessions, they
 * agree on one as soon as one of them answers the other's message.
 */
const sessionToSendOn = (peer: Peer): Session | undefined => peer.sessions.findLast((entry) => entry.closedAt === null);
export const hasSession = (peer: Peer): boolean => sessionToSendOn(peer) !== undefined;

export const closeSessions = (peer: Peer, nowMs: number): Peer => ({
  ...peer,
  sessions: peer.sessions.map((entry) => ({ ...entry, closedAt: entry.closedAt ?? nowMs })),
});

/**
 * Whether too many messages in a row got no answer on this session. If one device was restored from an older state,
 * each side may send on a session that the other one has closed. Everything can then be decrypted, but no session gets
 * new keys, so a new session is needed.
 */
function isStuck(peer: Peer): boolean {
  const ratchet = sessionToSendOn(peer)?.ratchet;
  return (
    ratchet?.own != null &&
    (ratchet.sending?.n ?? 0) >= MIN_UNANSWERED_MESSAGES_BEFORE_REPLACING_STUCK_ENCRYPTION_SESSION
  );
}

/** Deletes the expired encryption sessions with one person. Returns null if none is left. */
export function forgetExpired(peer: Peer, nowMs: number): Peer | null {
  const sessions = peer.sessions.filter(
    ({ closedAt }) => closedAt === null || isWithin(CLOSED_ENCRYPTION_SESSION_LIFETIME_MS, closedAt, nowMs),
  );
  if (sessions.length === peer.sessions.length) return peer;
  return sessions.length ? { ...peer, sessions } : null;
}

const withSession = (peer: Peer, used: Session): Peer => ({
  ...peer,
  sessions: [...peer.sessions.filter((entry) => !equal(entry.transcript, used.transcript)), used].slice(
    -MAX_ENCRYPTION_SESSIONS_PER_PEER,
  ),
});

export function startSession(peer: Peer, me: Identity, bundle: Bundle, random: RandomBytes): Peer {
  const { transcript, root, opening } = openHandshake(me, bundle, random);
  return withSession(peer, { transcript, opening, closedAt: null, ratchet: ratchetOfA(root, bundle.prekey) });
}

const boundTo = (transcript: Bytes, e: Omit<Envelope, 'ct'>): Bytes =>
  frame('halvex/dr/aad/1', transcript, e.type, e.sender_did, e.recipient_did, e.id, e.h.dh, e.h.pn, e.h.n, e.hs ?? '');

export function sealMessage(
  peer: Peer,
  {
    sender,
    recipient,
    plaintext,
    isReset = false,
    id,
  }: { sender: Did; recipient: Did; plaintext: string; isReset?: boolean; id?: Bytes },
  random: RandomBytes,
): { peer: Peer; envelope: Envelope } {
  const current = sessionToSendOn(peer);
  if (!current) throw new CryptoError('session not established');
  const { ratchet, header, messageKey } = nextToSend(current.ratchet, random);
  const head = {
    suite: REQUIRED_CIPHER_SUITE,
    type: isReset ? 'SESSION_RESET' : current.opening ? 'PREKEY_MESSAGE' : 'MESSAGE',
    sender_did: sender,
    recipient_did: recipient,
    id: id ?? random(16),
    s: tagOf(current.transcript),
    h: header,
    hs: current.opening,
  } as const;
  const ct = seal(
    keyAndNonceOf(messageKey, head.id, MESSAGE_KEY_DERIVATION_LABEL),
    boundTo(current.transcript, head),
    utf8(plaintext),
  );
  return { peer: withSession(peer, { ...current, ratchet }), envelope: { ...head, ct } };
}

export type Opened = {
  peer: Peer;
  plaintext: string;
  /** If this message began a new session: the sender's identity key, and the user's one-time key that the handshake used. */
  accepted: Accepted | null;
};
type Accepted = { peerKey: Bytes; oneTime: OneTimeKey; tag: Bytes };

/** Decrypts a message and returns the next state. Nothing is changed in place, so an invalid message has no effect. */
export function openMessage(
  peer: Peer,
  envelope: Envelope,
  me: Identity,
  prekeys: () => Prekeys,
  nowMs: number,
): Opened {
  const opened = addOpened(peer.opened, envelope.id, MAX_REMEMBERED_MESSAGE_IDS_PER_PEER);
  const known = peer.sessions.find(({ transcript }) => equal(tagOf(transcript), envelope.s));
  const { current, accepted } = known ? { current: known, accepted: null } : acceptSession(envelope, me, prekeys());
  const { ratchet, messageKey } = keyToOpen(current.ratchet, envelope.h);
  const box = keyAndNonceOf(messageKey, envelope.id, MESSAGE_KEY_DERIVATION_LABEL);
  const plaintext = fromUtf8(open(box, boundTo(current.transcript, envelope), envelope.ct)) ?? failAsUnreadable();
  const next = withSession(current.closedAt !== null && isStuck(peer) ? closeSessions(peer, nowMs) : peer, {
    ...current,
    ratchet,
    opening: null,
  });
  return { peer: { ...next, opened }, plaintext, accepted };
}

function acceptSession(envelope: Envelope, me: Identity, prekeys: Prekeys): { current: Session; accepted: Accepted } {
  if (!envelope.hs) throw new CryptoError('session not established');
  const { transcript, root, prekey, oneTime, peerKey } = acceptHandshake(me, prekeys, envelope.sender_did, envelope.hs);
  const tag = tagOf(transcript);
  if (!equal(tag, envelope.s)) throw new CryptoError('decryption failure or authentication tag mismatch');
  return {
    current: { transcript, opening: null, closedAt: null, ratchet: ratchetOfB(root, prekey) },
    accepted: { peerKey, oneTime, tag },
  };
}
