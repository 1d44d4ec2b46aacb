/**
 * What two people's devices know of each other: up to twelve sessions and the latest messages. Several, because first
 * messages and resets may cross, get lost or come late, and whatever was sent on any of them shall still be readable.
 */
import { type Bytes, fromUtf8, utf8 } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import type { Bundle } from './bundle';
import { boxOf } from './chain';
import { bytes, count, list, oneOf, optional, personDid, record, SUITE, suite, unreadable, type Value } from './codec';
import { frame } from './frame';
import { acceptHandshake, openHandshake, tagOf } from './handshake';
import type { Identity } from './identity';
import { addOpened, openedCodec } from './openedMessages';
import { isWithin, type OneTimeKey, type Prekeys } from './prekeys';
import { equal, open, type RandomBytes, seal } from './primitives';
import { headerCodec, keyToOpen, nextToSend, ratchetCodec, ratchetOfA, ratchetOfB } from './ratchet';

const MESSAGE_LABEL = 'halvex/dr/msg/1';
const MAX_SESSIONS = 12;
const MAX_OPENED = 256;
const MAX_UNANSWERED = 10;
/** As long as mail may wait at the gateway. */
const CLOSED_KEPT_MS = 30 * 86_400_000;

const session = record({
  transcript: bytes(32),
  /** Goes with every message until the first answer shows that the peer has the session. */
  opening: optional(bytes()),
  /** Nothing more is sent on it, but what comes is read. */
  closedAt: optional(count),
  ratchet: ratchetCodec,
});
type Session = Value<typeof session>;

export const peerCodec = record({
  /** In the order of their last use. */
  sessions: list(session),
  opened: openedCodec,
});
export type Peer = Value<typeof peerCodec>;
export const stranger: Peer = { sessions: [], opened: '' };

export const envelopeCodec = record({
  suite,
  type: oneOf('MESSAGE', 'PREKEY_MESSAGE', 'SESSION_RESET'),
  sender_did: personDid,
  recipient_did: personDid,
  id: bytes(16),
  /** Which session: the beginning of its transcript. */
  s: bytes(8),
  h: headerCodec,
  hs: optional(bytes()),
  ct: bytes(),
});
export type Envelope = Value<typeof envelopeCodec>;

/**
 * The session to send on. A session moves to the end when it is made and when it opens a message, so this is one that
 * the peer is known to hold, if there is any. Thus both sides come to agree with the next message that does not cross.
 */
const present = (peer: Peer): Session | undefined => peer.sessions.findLast((entry) => entry.closedAt === null);
export const hasSession = (peer: Peer): boolean => present(peer) !== undefined;

export const closeSessions = (peer: Peer, nowMs: number): Peer => ({
  ...peer,
  sessions: peer.sessions.map((entry) => ({ ...entry, closedAt: entry.closedAt ?? nowMs })),
});

/**
 * Each side may come to send on a session that the other has closed, when one of them was put back in time: all is read,
 * but nothing is ever answered, so neither session heals. A new one brings them together.
 */
function isStuck(peer: Peer): boolean {
  const ratchet = present(peer)?.ratchet;
  return ratchet?.own != null && (ratchet.sending?.n ?? 0) >= MAX_UNANSWERED;
}

/** Null when nothing is left to remember. */
export function forgetExpired(peer: Peer, nowMs: number): Peer | null {
  const sessions = peer.sessions.filter(
    ({ closedAt }) => closedAt === null || isWithin(CLOSED_KEPT_MS, closedAt, nowMs),
  );
  if (sessions.length === peer.sessions.length) return peer;
  return sessions.length ? { ...peer, sessions } : null;
}

const withSession = (peer: Peer, used: Session): Peer => ({
  ...peer,
  sessions: [...peer.sessions.filter((entry) => !equal(entry.transcript, used.transcript)), used].slice(-MAX_SESSIONS),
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
  const current = present(peer);
  if (!current) throw new CryptoError('session not established');
  const { ratchet, header, messageKey } = nextToSend(current.ratchet, random);
  const head = {
    suite: SUITE,
    type: isReset ? 'SESSION_RESET' : current.opening ? 'PREKEY_MESSAGE' : 'MESSAGE',
    sender_did: sender,
    recipient_did: recipient,
    id: id ?? random(16),
    s: tagOf(current.transcript),
    h: header,
    hs: current.opening,
  } as const;
  const ct = seal(boxOf(messageKey, head.id, MESSAGE_LABEL), boundTo(current.transcript, head), utf8(plaintext));
  return { peer: withSession(peer, { ...current, ratchet }), envelope: { ...head, ct } };
}

export type Opened = {
  peer: Peer;
  plaintext: string;
  /** What the message brought, if it opened a session. */
  accepted: Accepted | null;
};
type Accepted = { peerKey: Bytes; oneTime: OneTimeKey; tag: Bytes };

/** Answers the next state and touches nothing: who sends nonsense changes nothing. */
export function openMessage(
  peer: Peer,
  envelope: Envelope,
  me: Identity,
  prekeys: () => Prekeys,
  nowMs: number,
): Opened {
  const opened = addOpened(peer.opened, envelope.id, MAX_OPENED);
  const known = peer.sessions.find(({ transcript }) => equal(tagOf(transcript), envelope.s));
  const { current, accepted } = known ? { current: known, accepted: null } : acceptSession(envelope, me, prekeys());
  const { ratchet, messageKey } = keyToOpen(current.ratchet, envelope.h);
  const box = boxOf(messageKey, envelope.id, MESSAGE_LABEL);
  const plaintext = fromUtf8(open(box, boundTo(current.transcript, envelope), envelope.ct)) ?? unreadable();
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
