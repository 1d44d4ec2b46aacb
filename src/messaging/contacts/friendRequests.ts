/**
 * Friend requests: one person asks, the other accepts or declines. Requests are not encrypted, because the two have no session yet. Each
 * may contain the public keys of its sender, so that the receiver can begin a session.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { randomBytes, toBase64Url } from '../../foundation/bytes';
import { normalizeDid, sameDid } from '../../foundation/did';
import { entryOf } from '../../foundation/entryOf';
import { normalizeQuorId } from '../../foundation/handle';
import { readNickname } from '../../foundation/nickname';
import {
  newerFields,
  readAsText,
  readDid,
  readFields,
  readFilledText,
  readList,
  readOneOf,
  readText,
  readTime,
  readTrimmed,
} from '../../foundation/readers';
import type { Contact, Did, FriendRequest, PrekeyBundle, Time } from '../../foundation/records';
import { findContact } from '../contactList';
import { mergeableList } from '../stored/mergeableList';

export const FRIEND_REQUESTS_KEY = 'halvex_friend_reqs_v1' satisfies LocalKey;
/**
 * How many friend requests are stored: enough for a teacher who is asked by a whole school. With the longest names, this many take a tenth
 * of local storage.
 */
export const FRIEND_REQUESTS_MAX_SAVED = 1_000;
const FRIEND_GRACE_KEY: LocalKey = 'halvex_friend_grace_v1';

const FRIEND_REQUEST_ACTIONS = ['req', 'accept', 'decline'] as const;
export type FriendRequestAction = (typeof FRIEND_REQUEST_ACTIONS)[number];

export type FriendRequestEnvelope = {
  type: 'FRIEND_REQUEST';
  /** The id of the friend request. If the gateway refuses the request, its answer contains this id. */
  id?: string;
  sender_did: Did;
  recipient_did: Did;
  action: FriendRequestAction;
  nickname: string;
  avatar: string;
  timestamp: Time;
  quor_id?: string;
  bundle?: PrekeyBundle;
  notify?: boolean;
};

const nicknameOf = (value: unknown) => readNickname(value) ?? 'QuorUser';
const avatarOf = (value: unknown) => readTrimmed(value, 8) ?? '🙂';
/** Handles in friend requests are shortened, because strangers could otherwise fill the local storage in which requests are kept. */
const handleOf = (value: unknown) => normalizeQuorId(readText(value, 64) ?? '') || undefined;

/**
 * The longest public key bundle that a friend request may contain. The crypto worker stores these bundles; a complete one takes a quarter
 * of this.
 */
const IGNORE_PUBLIC_KEYS_IN_FRIEND_REQUEST_ABOVE_LENGTH = 20_000;

/** Reads the public keys in a friend request. Accepts only texts and lists of texts; the crypto worker checks the keys themselves. */
function readBundle(value: unknown): PrekeyBundle | undefined {
  const parts = Object.entries(readFields(value) ?? {}).flat(2);
  const length = parts.reduce<number>((sum, part) => sum + (readAsText(part)?.length ?? Number.POSITIVE_INFINITY), 0);
  return length > 0 && length <= IGNORE_PUBLIC_KEYS_IN_FRIEND_REQUEST_ABOVE_LENGTH
    ? (value as PrekeyBundle)
    : undefined;
}

export const buildFriendRequestEnvelope = (request: {
  action: FriendRequestAction;
  senderDid: Did;
  recipientDid: Did;
  nickname: string;
  avatarEmoji: string;
  quorId?: string | null;
  bundle?: PrekeyBundle | null;
}): FriendRequestEnvelope => ({
  type: 'FRIEND_REQUEST',
  id: toBase64Url(randomBytes(16)),
  sender_did: normalizeDid(request.senderDid),
  recipient_did: normalizeDid(request.recipientDid),
  action: request.action,
  nickname: nicknameOf(request.nickname),
  avatar: avatarOf(request.avatarEmoji),
  timestamp: Date.now(),
  quor_id: handleOf(request.quorId),
  bundle: request.bundle ?? undefined,
});

/** Reads a friend request. Null if this is another kind of envelope or an invalid request. */
export function parseFriendRequestEnvelope(value: unknown): FriendRequestEnvelope | null {
  const fields = readFields(value);
  const action = readOneOf(fields?.action, FRIEND_REQUEST_ACTIONS);
  const [senderDid, recipientDid] = [fields?.sender_did, fields?.recipient_did].map((did) =>
    normalizeDid(readDid(did) ?? ''),
  );
  if (fields?.type !== 'FRIEND_REQUEST' || !action || !senderDid || !recipientDid) return null;
  return {
    type: 'FRIEND_REQUEST',
    id: readText(fields.id, 22),
    sender_did: senderDid,
    recipient_did: recipientDid,
    action,
    nickname: nicknameOf(fields.nickname),
    avatar: avatarOf(fields.avatar),
    timestamp: readTime(fields.timestamp) ?? Date.now(),
    quor_id: handleOf(fields.quor_id),
    bundle: readBundle(fields.bundle),
  };
}

type Requests = readonly FriendRequest[];

function readRequest(value: unknown): FriendRequest | null {
  const fields = readFields(value);
  const direction = readOneOf(fields?.direction, ['in', 'out']);
  const did = normalizeDid(readDid(fields?.did) ?? '');
  if (!fields || !direction || !did) return null;
  const request: FriendRequest = {
    did,
    name: readText(fields.name) ?? '',
    avatarEmoji: readFilledText(fields.avatarEmoji) ?? '🙂',
    quorId: readFilledText(fields.quorId),
    direction,
    status: 'pending',
    ts: readTime(fields.ts) ?? 0,
    unsent: fields.unsent === true || undefined,
    updatedAt: readTime(fields.updatedAt),
    isDeleted: fields.isDeleted === true || undefined,
  };
  return { ...request, ...newerFields(fields, request) };
}

/**
 * Sorts copies of one friend request by age. If they are equally old, the copy that says "sent" counts as newer, so that the request is not
 * sent twice.
 */
const inOrder = (a: FriendRequest, b: FriendRequest): number =>
  (a.updatedAt ?? 0) - (b.updatedAt ?? 0) || a.ts - b.ts || Number(!a.unsent) - Number(!b.unsent);

const keyOf = ({ did, direction }: FriendRequest) => `${direction} ${did}`;

/** Adds a friend request. It replaces an earlier one from the same sender to the same receiver. */
export function upsertFriendRequest(list: Requests, request: FriendRequest): Requests {
  const next = readRequest(request);
  if (!next) return list;
  const index = list.findIndex((entry) => keyOf(entry) === keyOf(next));
  return index < 0 ? [...list, next] : list.with(index, { ...next, quorId: next.quorId ?? list[index]?.quorId });
}

/**
 * True for a received friend request that the user has neither accepted nor declined. False as soon as they have, even if their answer
 * still waits to be sent.
 */
export const awaitsAnswer = ({ direction, unsent }: FriendRequest): boolean => direction === 'in' && !unsent;

/** The user's own friend request to a person, until it is answered. */
export const requestTo = (list: Requests, did: Did): FriendRequest | undefined =>
  list.find((entry) => entry.direction === 'out' && sameDid(entry.did, did));

/** Removes the friend requests from and to a person, or only those of one direction. */
export const removeFriendRequest = (list: Requests, did: Did, direction?: FriendRequest['direction']): Requests =>
  list.filter((entry) => entry.did !== normalizeDid(did) || (direction && entry.direction !== direction));

export const storedRequests = mergeableList<FriendRequest>({
  key: FRIEND_REQUESTS_KEY,
  read(value) {
    const requests = new Map<string, FriendRequest>();
    for (const request of readList(value, Number.POSITIVE_INFINITY, readRequest) ?? []) {
      const known = requests.get(keyOf(request));
      if (known && known.ts > request.ts) continue;
      requests.set(keyOf(request), { ...request, quorId: request.quorId ?? known?.quorId });
    }
    return [...requests.values()];
  },
  keyOf,
  bare: ({ did, direction, status, ts }) => ({ did, direction, status, ts, name: '', avatarEmoji: '' }),
  meet: (copy, own) => (inOrder(own, copy) > 0 ? own : copy),
  most: FRIEND_REQUESTS_MAX_SAVED,
  isOwn: ({ direction, unsent }) => direction === 'out' || unsent === true,
});
export const { load: loadFriendRequests, save: saveFriendRequests } = storedRequests;

function storedPeople(name: 'declined' | 'withdrawn') {
  const key = `${FRIEND_REQUESTS_KEY}:${name}` as const;
  const load = (): readonly Did[] => readList(readLocalJson(key), FRIEND_REQUESTS_MAX_SAVED, readDid) ?? [];
  return {
    load,
    note(did: Did, isIn: boolean): void {
      const [one, all] = [normalizeDid(did), load()];
      if (!isIn && !all.includes(one)) return;
      const others = all.filter((other) => other !== one);
      writeLocalJson(key, isIn ? [...others, one].slice(-FRIEND_REQUESTS_MAX_SAVED) : others);
    },
  };
}
/** People who have yet to be told that the user declined their friend request, or withdrew the one sent to them. */
export const declined = storedPeople('declined');
/** People whose acceptance is ignored, because the user has withdrawn the friend request to them. */
export const withdrawn = storedPeople('withdrawn');

const loadFriendGrace = () => readFields(readLocalJson(FRIEND_GRACE_KEY)) ?? {};

/** Notes when the user last exchanged a friend request with a person who is no friend yet. */
export function markFriendGrace(did: Did, contacts: readonly Contact[]): void {
  const key = normalizeDid(did);
  const contact = findContact(contacts, did);
  if (key && (!contact || contact.unconfirmed))
    writeLocalJson(FRIEND_GRACE_KEY, { ...loadFriendGrace(), [key]: Date.now() });
}

/** Notes that this person's app knows of the friendship, so they cannot withdraw their friend request any more. */
export function endFriendGrace(did: Did): void {
  if (friendGraceOf(did)) writeLocalJson(FRIEND_GRACE_KEY, { ...loadFriendGrace(), [normalizeDid(did)]: 0 });
}

/** When the user last exchanged a friend request with this person. Undefined if never, and 0 if they can no longer withdraw theirs. */
export const friendGraceOf = (did: Did): Time | undefined => readTime(entryOf(loadFriendGrace(), normalizeDid(did)));
