/**
 * The keys of group messages. A message is encrypted once for all members, with the writer's own sender key: a chain of
 * message keys and a signing key. The writer sends this key to each member, encrypted with the session between their
 * devices.
 */
import { type Bytes, fromUtf8, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import type { GroupId } from '../../foundation/records';
import { CryptoError } from '../CryptoError';
import { chainCodec, keepNewest, keyAndNonceOf, nextOf, skippedCodec, step, takeKey } from './chain';
import {
  bytes,
  count,
  failAsUnreadable,
  groupId,
  hexBytes,
  list,
  optional,
  personDid,
  REQUIRED_CIPHER_SUITE,
  record,
  suite,
  type Value,
} from './codec';
import { sign, signingKeys, verifies } from './curves';
import { frame } from './frame';
import type { Identity } from './identity';
import { addOpened, openedCodec } from './openedMessages';
import { isWithin } from './prekeys';
import { equal, keyPair, open, type RandomBytes, seal } from './primitives';

/**
 * A replaced sender key is kept this long, because messages that were encrypted with it may wait in a mailbox for 30
 * days.
 */
const KEEP_MEMBERS_REPLACED_KEYS_FOR_AT_LEAST_MS = 30 * 86_400_000;
/** How many sender keys of one group member are kept: the latest 5 however old they are, and never more than 100. */
const [MIN_KEPT_SENDER_KEYS, MAX_KEPT_SENDER_KEYS] = [5, 100];
/** The ids of this many decrypted messages are stored with each sender key, to recognise copies. */
const MAX_REMEMBERED_MESSAGE_IDS_PER_SENDER_KEY = 32;
/**
 * A member who receives a sender key can also decrypt this many messages that were sent before the key was handed out.
 */
const OLDER_MESSAGES_READABLE_WITH_RECEIVED_SENDER_KEY = 200;

export const ownKeyCodec = record({
  id: bytes(16),
  epoch: count,
  signing: keyPair,
  next: chainCodec,
  /**
   * An earlier state of the key chain, at most 200 messages old. Members who are sent this sender key get this state,
   * so that they can also decrypt the messages since then.
   */
  shared: chainCodec,
});
export type OwnKey = Value<typeof ownKeyCodec>;

export const memberKeysCodec = list(
  record({
    id: bytes(16),
    signer: bytes(32),
    /** The number of the first message that this sender key can decrypt. */
    first: count,
    chain: chainCodec,
    skipped: list(skippedCodec),
    opened: openedCodec,
    /**
     * When a newer sender key of the same member replaced this one. Null if this one has decrypted a message after
     * that.
     */
    replacedAt: optional(count),
  }),
);
/** The sender keys of one member in one group, oldest first. */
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

/**
 * The sender key in the form that other members get. It is signed with the identity key, so nobody can hand out a key
 * in another person's name.
 */
export function distributionOf(own: OwnKey, group: GroupId, me: Identity): Distribution {
  const content = {
    suite: REQUIRED_CIPHER_SUITE,
    group_id: group,
    sender_did: me.did,
    epoch: own.epoch,
    chain_id: own.id,
    chain: own.shared,
    signer: own.signing.public,
    identity_key: me.signing.public,
  };
  return { ...content, signature: sign(me.signing, signedPartOf(content)) };
}

const signedPartOf = (d: Omit<Distribution, 'signature'>): Bytes =>
  frame('halvex/skdist/1', d.group_id, d.sender_did, d.epoch, d.chain_id, d.chain.key, d.chain.n, d.signer);

/**
 * Adds a sender key that another member handed out. A known key is not replaced: its chain would begin again and
 * decrypt old messages a second time.
 */
export function acceptDistribution(known: MemberKeys, d: Distribution, nowMs: number): MemberKeys {
  if (didFromIdentityKey(d.identity_key) !== d.sender_did || !verifies(d.signature, signedPartOf(d), d.identity_key))
    throw new CryptoError('signature verification failed');
  if (known.some(({ id }) => equal(id, d.chain_id))) return known;
  const former = known
    .map((key) => ({ ...key, replacedAt: key.replacedAt ?? nowMs }))
    .filter(
      ({ replacedAt }, i) =>
        known.length - i < MIN_KEPT_SENDER_KEYS ||
        isWithin(KEEP_MEMBERS_REPLACED_KEYS_FOR_AT_LEAST_MS, replacedAt, nowMs),
    );
  const { chain_id: id, signer, chain } = d;
  const added = { id, signer, first: chain.n, chain, skipped: [], opened: '', replacedAt: null };
  return [...former, added].slice(-MAX_KEPT_SENDER_KEYS);
}

type Head = Omit<GroupCiphertext, 'ct' | 'signature'>;
const framedHead = (label: string, h: Head, ...rest: Bytes[]): Bytes =>
  frame(label, h.group_id, h.sender_did, h.epoch, h.chain_id, h.n, h.id, ...rest);

export function sealForGroup(
  own: OwnKey,
  { group, me, plaintext, id }: { group: GroupId; me: Identity; plaintext: string; id?: Bytes },
  random: RandomBytes,
): { own: OwnKey; ciphertext: GroupCiphertext } {
  const { messageKey, next } = step(own.next);
  const head = {
    suite: REQUIRED_CIPHER_SUITE,
    group_id: group,
    sender_did: me.did,
    epoch: own.epoch,
    chain_id: own.id,
    n: own.next.n,
    id: id ?? random(16),
  };
  const ct = seal(
    keyAndNonceOf(messageKey, head.id, GROUP_MESSAGE_KEY_DERIVATION_LABEL),
    framedHead('halvex/sk/aad/1', head),
    utf8(plaintext),
  );
  const shared =
    next.n - own.shared.n > OLDER_MESSAGES_READABLE_WITH_RECEIVED_SENDER_KEY ? nextOf(own.shared) : own.shared;
  return {
    own: { ...own, next, shared },
    ciphertext: { ...head, ct, signature: sign(own.signing, framedHead(GROUP_MESSAGE_SIGNATURE_LABEL, head, ct)) },
  };
}

const GROUP_MESSAGE_KEY_DERIVATION_LABEL = 'halvex/sk/msg/1';
const GROUP_MESSAGE_SIGNATURE_LABEL = 'halvex/sk/1';

/**
 * Decrypts a group message. All members have the keys that encrypt these messages, so only the signature proves who
 * wrote a message.
 */
export function openFromGroup(known: MemberKeys, message: GroupCiphertext): { known: MemberKeys; plaintext: string } {
  const key = known.find(({ id }) => equal(id, message.chain_id));
  if (!key) throw new CryptoError('session not established');
  if (!verifies(message.signature, framedHead(GROUP_MESSAGE_SIGNATURE_LABEL, message, message.ct), key.signer))
    throw new CryptoError('signature verification failed');
  if (message.n < key.first) throw new CryptoError('group key begins later');
  const opened = addOpened(key.opened, message.id, MAX_REMEMBERED_MESSAGE_IDS_PER_SENDER_KEY);

  const { messageKey, ...rest } = takeKey(key.chain, key.skipped, message.n, key.id);
  const box = keyAndNonceOf(messageKey, message.id, GROUP_MESSAGE_KEY_DERIVATION_LABEL);
  const plaintext = fromUtf8(open(box, framedHead('halvex/sk/aad/1', message), message.ct)) ?? failAsUnreadable();
  const next = { ...key, ...rest, opened, replacedAt: null };
  return { known: limitSkippedKeys(known.map((entry) => (entry === key ? next : entry))), plaintext };
}

/**
 * Limits how many keys are kept for missing messages of one sender in one group. The limit is for all their sender keys
 * together, because a member can make any number of sender keys.
 */
function limitSkippedKeys(known: MemberKeys): MemberKeys {
  const all = known.flatMap(({ skipped }) => skipped);
  const kept = keepNewest(all);
  return kept === all ? known : known.map((key) => ({ ...key, skipped: kept.filter(({ id }) => equal(id, key.id)) }));
}
