/** Reads signals and notices about groups from JSON. `groupPayloads` writes them, on this device or on another person's. */
import { isUserDid, normalizeDid } from '../../foundation/did';
import { clampExpireSeconds } from '../../foundation/expiry';
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../../foundation/nickname';
import {
  type Fields,
  parseFields,
  readAsText,
  readBoolean,
  readChainId,
  readDid,
  readFields,
  readFilledText,
  readGroupId,
  readLine,
  readList,
  readText,
  readTime,
  readWhole,
  type Sparse,
} from '../../foundation/readers';
import type { Did, GroupTimer, InviteLink } from '../../foundation/records';
import { readMediaDescriptor } from '../media';
import { type GroupTag, MAX_GROUP_ANNOUNCEMENT_LENGTH, MAX_GROUP_NAME_LENGTH } from './groupPayloads';
import { checkGroupProtocolVersion, parseGroupProtocolVersion } from './groupProtocol';
import { readExpiry } from './readExpiry';
import { readNotice } from './readNotice';
import { readOfChain } from './readOfChain';
import { MAX_GROUP_MEMBERS } from './roles';

/** How many missing group messages a member can request in one signal. The answer contains no more messages than this, either. */
export const MAX_MISSED_GROUP_MESSAGES_PER_REQUEST = 500;

const did = (value: unknown): Did | undefined => {
  const read = readDid(value);
  return read && normalizeDid(read);
};
const dids = (value: unknown): Did[] | undefined => readList(value, MAX_GROUP_MEMBERS, (entry) => did(entry) || null);
const name = (value: unknown): string => readLine(value, MAX_PERSON_NAME_LENGTH_IN_MESSAGES) ?? '';
const actor = (fields: Fields) => ({ byDid: did(fields.byDid) ?? '', byName: name(fields.byName) });
const whole = (value: unknown) => readWhole(typeof value === 'string' && value.trim() ? Number(value) : value);

export function readInviteLink(value: unknown): InviteLink | undefined {
  const link = readFields(value);
  const token = readText(link?.token, 64);
  if (!link || !token) return undefined;
  const [createdAt, expiresAt] = [readTime(link.createdAt) ?? 0, readExpiry(link.expiresAt) ?? 0];
  return {
    token,
    createdAt,
    expiresAt,
    createdBy: did(link.createdBy) ?? '',
    ...(link.revoked === true && { revoked: true }),
  };
}
function readTimer(value: unknown): GroupTimer | undefined {
  const timer = readFields(value);
  const [seconds, setAt] = [readWhole(timer?.seconds), readTime(timer?.setAt)];
  return seconds === undefined || setAt === undefined ? undefined : { seconds: clampExpireSeconds(seconds), setAt };
}
/** Reads what the sender of a key or invitation knows about the group. */
export const readSharedState = (fields: Fields) => ({
  seq: readWhole(fields.seq),
  inviteLink: readInviteLink(fields.inviteLink),
  timer: readTimer(fields.timer),
});

/** One parser for each kind of group signal and notice. It returns null if a required field is missing. */
const GROUP_SIGNAL_AND_NOTICE_PARSERS = {
  group_invite(fields: Fields) {
    const groupId = readGroupId(fields.groupId);
    const version = checkGroupProtocolVersion(fields.protocolVersion);
    if (!groupId || !version.ok) return null;
    const createdAt = readTime(fields.createdAt) ?? Date.now();
    const createdBy = did(fields.createdBy) ?? '';
    return {
      kind: 'group_invite' as const,
      protocolVersion: version.version,
      crypto: version.suite,
      epoch: Math.max(1, readWhole(fields.epoch) ?? 1),
      groupId,
      groupName: readLine(fields.groupName, MAX_GROUP_NAME_LENGTH) ?? '',
      members: dids(fields.members) ?? [],
      createdBy,
      createdAt,
      avatarRef: readMediaDescriptor(fields.avatarRef) ?? undefined,
      notice: readNotice(fields.notice, { createdAt, createdBy }),
      muteAll: readBoolean(fields.muteAll),
      admins: dids(fields.admins),
      at: readTime(fields.at),
      ...readSharedState(fields),
    };
  },
  group_sk_dist(fields: Fields) {
    const distribution = readOfChain(fields.distribution);
    const protocolVersion = parseGroupProtocolVersion(fields.protocolVersion);
    return (
      distribution && { kind: 'group_sk_dist' as const, protocolVersion, distribution, ...readSharedState(fields) }
    );
  },
  group_sk_request(fields: Fields) {
    const groupId = readGroupId(fields.groupId);
    const [chainId, seq] = [readChainId(fields.chainId), readWhole(fields.seq)];
    const taken = readList(fields.taken, MAX_MISSED_GROUP_MESSAGES_PER_REQUEST, readTime);
    return groupId ? { kind: 'group_sk_request' as const, groupId, chainId, seq, taken } : null;
  },
  group_link(fields: Fields) {
    const inviteLink = readInviteLink(fields.inviteLink);
    return inviteLink ? { kind: 'group_link' as const, inviteLink } : null;
  },
  group_join(fields: Fields) {
    const [groupId, memberDid] = [readGroupId(fields.groupId), did(fields.memberDid)];
    if (!groupId || memberDid === undefined) return null;
    const token = readText(fields.token, 64);
    return { kind: 'group_join' as const, groupId, memberDid, memberName: name(fields.memberName), token };
  },
  group_missed(fields: Fields) {
    const groupId = readGroupId(fields.groupId);
    const texts = readList(fields.texts, MAX_MISSED_GROUP_MESSAGES_PER_REQUEST, readFilledText) ?? [];
    const [unsent = [], gone = []] = [fields.unsent, fields.gone].map((times) =>
      readList(times, MAX_MISSED_GROUP_MESSAGES_PER_REQUEST, readTime),
    );
    const lostKey = readChainId(fields.lostKey);
    return groupId ? { kind: 'group_missed' as const, groupId, texts, unsent, gone, lostKey } : null;
  },
  group_leave(fields: Fields) {
    const [groupId, leaverDid] = [readGroupId(fields.groupId), did(fields.leaverDid)];
    if (!groupId || leaverDid === undefined) return null;
    return { kind: 'group_leave' as const, groupId, leaverDid, leaverName: name(fields.leaverName) };
  },
  group_dissolve(fields: Fields) {
    const [groupId, byDid] = [readGroupId(fields.groupId), did(fields.byDid)];
    return groupId && byDid !== undefined ? { kind: 'group_dissolve' as const, groupId, byDid } : null;
  },
  group_created(fields: Fields) {
    const n = whole(fields.n);
    if (n === undefined || n < 1) return null;
    return { kind: 'group_created' as const, groupName: readLine(fields.groupName, MAX_GROUP_NAME_LENGTH) ?? '', n };
  },
  group_key_sync(fields: Fields) {
    const seq = whole(fields.seq);
    if (seq === undefined) return null;
    const term = fields.term === 'onchain' ? ('onchain' as const) : (whole(fields.term) ?? 0);
    const groupName = readLine(fields.groupName, MAX_GROUP_NAME_LENGTH) ?? '';
    return { kind: 'group_key_sync' as const, groupName, seq, term };
  },
  group_seq_fallback(fields: Fields) {
    const seq = whole(fields.seq);
    return seq === undefined ? null : { kind: 'group_seq_fallback' as const, seq, long: Boolean(fields.long) };
  },
  group_add(fields: Fields) {
    const groupId = readGroupId(fields.groupId);
    const added = dids(fields.added)?.filter(isUserDid);
    if (!groupId || !added) return null;
    const addedNames = readList(fields.addedNames, MAX_GROUP_MEMBERS, (entry) => name(readAsText(entry)));
    return {
      kind: 'group_add' as const,
      groupId,
      added,
      addedNames: addedNames ?? [],
      ...actor(fields),
      byLink: fields.byLink === true,
    };
  },
  group_rename(fields: Fields) {
    const groupId = readGroupId(fields.groupId);
    if (!groupId || !readFilledText(fields.name)) return null;
    const groupName = readLine(fields.name, MAX_GROUP_NAME_LENGTH) ?? '';
    return { kind: 'group_rename' as const, groupId, name: groupName, ...actor(fields) };
  },
  group_avatar(fields: Fields) {
    const [groupId, avatar] = [readGroupId(fields.groupId), readMediaDescriptor(fields.avatar)];
    return groupId && avatar ? { kind: 'group_avatar' as const, groupId, avatar, ...actor(fields) } : null;
  },
  group_kick(fields: Fields) {
    const [groupId, kickedDid] = [readGroupId(fields.groupId), did(fields.kickedDid)];
    if (!groupId || kickedDid === undefined) return null;
    return { kind: 'group_kick' as const, groupId, kickedDid, kickedName: name(fields.kickedName), ...actor(fields) };
  },
  group_notice(fields: Fields) {
    const [groupId, notice] = [readGroupId(fields.groupId), readText(fields.notice, MAX_GROUP_ANNOUNCEMENT_LENGTH)];
    if (!groupId || notice === undefined) return null;
    const updatedAt = readTime(fields.updatedAt) ?? Date.now();
    return { kind: 'group_notice' as const, groupId, notice, ...actor(fields), updatedAt };
  },
  group_transfer(fields: Fields) {
    const [groupId, newOwnerDid] = [readGroupId(fields.groupId), did(fields.newOwnerDid)];
    if (!groupId || newOwnerDid === undefined) return null;
    const newOwnerName = name(fields.newOwnerName);
    return { kind: 'group_transfer' as const, groupId, newOwnerDid, newOwnerName, ...actor(fields) };
  },
  group_mute_all(fields: Fields) {
    const [groupId, muteAll] = [readGroupId(fields.groupId), readBoolean(fields.muteAll)];
    return groupId && muteAll !== undefined
      ? { kind: 'group_mute_all' as const, groupId, muteAll, ...actor(fields) }
      : null;
  },
  group_set_admins(fields: Fields) {
    const [groupId, admins] = [readGroupId(fields.groupId), dids(fields.admins)];
    return groupId && admins ? { kind: 'group_set_admins' as const, groupId, admins, ...actor(fields) } : null;
  },
  group_mute_member(fields: Fields) {
    const [groupId, targetDid] = [readGroupId(fields.groupId), did(fields.targetDid)];
    if (!groupId || targetDid === undefined) return null;
    const [targetName, expiresAt] = [name(fields.targetName), readExpiry(fields.expiresAt) ?? 0];
    return { kind: 'group_mute_member' as const, groupId, targetDid, targetName, expiresAt, ...actor(fields) };
  },
} satisfies { [T in GroupTag]: (fields: Fields) => { kind: T } | null };

type Kind = GroupTag;
type Read<K extends Kind> = Sparse<NonNullable<ReturnType<(typeof GROUP_SIGNAL_AND_NOTICE_PARSERS)[K]>>>;
export type PayloadOf<K extends Kind> = Read<K>;
export type GroupPayload =
  | { [K in Kind]: Read<K> }[Kind]
  | { kind: 'group_unsupported'; protocolVersion: number; rawKind: string }
  | { kind: 'plain'; text: string };

const isKind = (kind: unknown): kind is Kind =>
  typeof kind === 'string' && Object.hasOwn(GROUP_SIGNAL_AND_NOTICE_PARSERS, kind);

/** Reads a group signal or notice. Returns "plain" for any other text. */
export function parsePayload(text: string): GroupPayload {
  const plain = { kind: 'plain' as const, text };
  // Whether the text could be a group signal or notice. It is not parsed, because most messages are plain text.
  const fields = text.startsWith('{') && text.includes('group_') ? parseFields(text) : null;
  if (!fields || !isKind(fields.kind)) return plain;
  if (fields.kind === 'group_invite' || fields.kind === 'group_sk_dist') {
    const said = fields.protocolVersion ?? (fields.crypto === 'mls_v1' ? 2 : 1);
    const version = checkGroupProtocolVersion(said);
    if (!version.ok) return { kind: 'group_unsupported', protocolVersion: version.version, rawKind: fields.kind };
  }
  return (GROUP_SIGNAL_AND_NOTICE_PARSERS[fields.kind](fields) as GroupPayload | null) ?? plain;
}
