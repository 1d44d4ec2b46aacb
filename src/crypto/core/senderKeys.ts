/**
 * Group messages are encrypted once for all members. Each member has a chain of message keys and a signing key of their
 * own for that, which the others get one by one through their pairwise sessions ("sender keys").
 */
import { type Bytes, fromUtf8, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { GroupId } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import { boxOf, chainCodec, keepNewest, nextOf, skippedCodec, step, takeKey } from './chain';
import {
  bytes,
  count,
  groupId,
  hexBytes,
  list,
  optional,
  personDid,
  record,
  SUITE,
  suite,
  unreadable,
  type Value,
} from './codec';
import { sign, signingKeys, verifies } from './curves';
import { frame } from './frame';
import type { Identity } from './identity';
import { addOpened, openedCodec } from './openedMessages';
import { isWithin } from './prekeys';
import { equal, keyPair, open, type RandomBytes, seal } from './primitives';

/** As long as mail may wait at the gateway: what was sent before a rotation may come after it, and after many more. */
const FORMER_KEPT_MS = 30 * 86_400_000;
/** So many keys of one sender in one group are kept whatever the clock says, and never more than the second number. */
const [MIN_CHAINS, MAX_CHAINS] = [5, 100];
const MAX_OPENED = 32;
/** So far back a distribution reaches: who missed the key can still open what was sent with it. */
const REPAIR_WINDOW = 200;

export const ownKeyCodec = record({
  id: bytes(16),
  epoch: count,
  signing: keyPair,
  next: chainCodec,
  /** The chain as it stood up to 200 messages ago. */
  shared: chainCodec,
});
export type OwnKey = Value<typeof ownKeyCodec>;

export const memberKeysCodec = list(
  record({
    id: bytes(16),
    signer: bytes(32),
    /** The first message that it opens. */
    first: count,
    chain: chainCodec,
    skipped: list(skippedCodec),
    opened: openedCodec,
    /** When a newer one came, unless this one has opened something since. */
    replacedAt: optional(count),
  }),
);
/** The keys that one member has had in one group, oldest first. */
export type MemberKeys = Value<typeof memberKeysCodec>;

export const distributionCodec = record({
  suite,
  group_id: groupId,
  sender_did: personDid,
  epoch: count,
  chain_id: bytes(16),
  chain: chainCodec,
  signer: bytes(32),
  identity_key: hexBytes(32),
  signature: bytes(64),
});
export type Distribution = Value<typeof distributionCodec>;

export const groupCiphertextCodec = record({
  suite,
  group_id: groupId,
  sender_did: personDid,
  epoch: count,
  chain_id: bytes(16),
  n: count,
  id: bytes(16),
  ct: bytes(),
  signature: bytes(64),
});
export type GroupCiphertext = Value<typeof groupCiphertextCodec>;

export function createOwnKey(epoch: number, random: RandomBytes): OwnKey {
  const chain = { key: random(32), n: 0 };
  return { id: random(16), epoch, signing: signingKeys(random(32)), next: chain, shared: chain };
}

/** The identity key signs it, so that nobody can hand out a key in another's name. */
export function distributionOf(own: OwnKey, group: GroupId, me: Identity): Distribution {
  const content = {
    suite: SUITE,
    group_id: group,
    sender_did: me.did,
    epoch: own.epoch,
    chain_id: own.id,
    chain: own.shared,
    signer: own.signing.public,
    identity_key: me.signing.public,
  };
  return { ...content, signature: sign(me.signing, distributed(content)) };
}

const distributed = (d: Omit<Distribution, 'signature'>): Bytes =>
  frame('halvex/skdist/1', d.group_id, d.sender_did, d.epoch, d.chain_id, d.chain.key, d.chain.n, d.signer);

/** A chain that is known stays as it is: starting it again would open its messages again. */
export function acceptDistribution(known: MemberKeys, d: Distribution, nowMs: number): MemberKeys {
  if (didFromIdentityKey(d.identity_key) !== d.sender_did || !verifies(d.signature, distributed(d), d.identity_key))
    throw new CryptoError('signature verification failed');
  if (known.some(({ id }) => equal(id, d.chain_id))) return known;
  const former = known
    .map((key) => ({ ...key, replacedAt: key.replacedAt ?? nowMs }))
    .filter(({ replacedAt }, i) => known.length - i < MIN_CHAINS || isWithin(FORMER_KEPT_MS, replacedAt, nowMs));
  const { chain_id: id, signer, chain } = d;
  const added = { id, signer, first: chain.n, chain, skipped: [], opened: '', replacedAt: null };
  return [...former, added].slice(-MAX_CHAINS);
}

type Head = Omit<GroupCiphertext, 'ct' | 'signature'>;
const named = (label: string, h: Head, ...rest: Bytes[]): Bytes =>
  frame(label, h.group_id, h.sender_did, h.epoch, h.chain_id, h.n, h.id, ...rest);

export function sealForGroup(
  own: OwnKey,
  { group, me, plaintext, id }: { group: GroupId; me: Identity; plaintext: string; id?: Bytes },
  random: RandomBytes,
): { own: OwnKey; ciphertext: GroupCiphertext } {
  const { messageKey, next } = step(own.next);
  const head = {
    suite: SUITE,
    group_id: group,
    sender_did: me.did,
    epoch: own.epoch,
    chain_id: own.id,
    n: own.next.n,
    id: id ?? random(16),
  };
  const ct = seal(boxOf(messageKey, head.id, MESSAGE_LABEL), named('halvex/sk/aad/1', head), utf8(plaintext));
  const shared = next.n - own.shared.n > REPAIR_WINDOW ? nextOf(own.shared) : own.shared;
  return {
    own: { ...own, next, shared },
    ciphertext: { ...head, ct, signature: sign(own.signing, named(SIGNED, head, ct)) },
  };
}

const MESSAGE_LABEL = 'halvex/sk/msg/1';
const SIGNED = 'halvex/sk/1';

/** The signature comes first: members share the chain, so only it tells who wrote. */
export function openFromGroup(known: MemberKeys, message: GroupCiphertext): { known: MemberKeys; plaintext: string } {
  const key = known.find(({ id }) => equal(id, message.chain_id));
  if (!key) throw new CryptoError('session not established');
  if (!verifies(message.signature, named(SIGNED, message, message.ct), key.signer))
    throw new CryptoError('signature verification failed');
  if (message.n < key.first) throw new CryptoError('group key begins later');
  const opened = addOpened(key.opened, message.id, MAX_OPENED);

  const { messageKey, ...rest } = takeKey(key.chain, key.skipped, message.n, key.id);
  const box = boxOf(messageKey, message.id, MESSAGE_LABEL);
  const plaintext = fromUtf8(open(box, named('halvex/sk/aad/1', message), message.ct)) ?? unreadable();
  const next = { ...key, ...rest, opened, replacedAt: null };
  return { known: withinRoom(known.map((entry) => (entry === key ? next : entry))), plaintext };
}

/** One sender's chains share the room that a single one has for keys of what was overtaken: anybody can make many, in many groups. */
function withinRoom(known: MemberKeys): MemberKeys {
  const all = known.flatMap(({ skipped }) => skipped);
  const kept = keepNewest(all);
  return kept === all ? known : known.map((key) => ({ ...key, skipped: kept.filter(({ id }) => equal(id, key.id)) }));
}
