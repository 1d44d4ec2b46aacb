/**
 * Encodes the signals and notices of groups as JSON. Signals are sent between members: invitations, keys and requests. Notices are written
 * into the chat when a group changes, and become sentences when they are shown.
 */
import { normalizeDid } from '../../foundation/did';
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../../foundation/nickname';
import type { Did, GroupId, GroupTimer, InviteLink, MediaDescriptor, Time } from '../../foundation/records';
import type { Group } from './bans';
import { GROUP_PROTOCOL_VERSION, groupSuiteForVersion, parseGroupProtocolVersion } from './groupProtocol';

export const MAX_GROUP_NAME_LENGTH = 32;
export const MAX_GROUP_ANNOUNCEMENT_LENGTH = 1_000;

/** A sender key as the crypto core made it. Only the crypto core reads its content. */
export type Distribution = Readonly<Record<string, unknown>>;
/**
 * What the sender of a key or invitation knows about the group: how far they have read its log, the invite link, and the timer for
 * disappearing messages. By comparing this, the receiver notices missed changes.
 */
export type SharedState = { seq?: number; inviteLink?: InviteLink; timer?: GroupTimer };

/** Signals by which the apps of members send or request sender keys, which decrypt group messages. */
export const GROUP_ENCRYPTION_KEY_SIGNALS = ['group_sk_dist', 'group_sk_request'] as const;
/** All signals about groups that one person sends to another alone. */
export const GROUP_SIGNALS_SENT_TO_ONE_PERSON = [
  ...GROUP_ENCRYPTION_KEY_SIGNALS,
  'group_invite',
  'group_join',
  'group_kick',
  'group_missed',
] as const;
export type GroupSignalTag = (typeof GROUP_SIGNALS_SENT_TO_ONE_PERSON)[number];
/** Signals to the apps of all members, and notices in the group's chat. */
type OtherTag =
  | 'group_link'
  | 'group_created'
  | 'group_add'
  | 'group_leave'
  | 'group_dissolve'
  | 'group_rename'
  | 'group_avatar'
  | 'group_notice'
  | 'group_transfer'
  | 'group_mute_all'
  | 'group_set_admins'
  | 'group_mute_member'
  | 'group_key_sync'
  | 'group_seq_fallback';
export type GroupTag = GroupSignalTag | OtherTag;

/** The JSON of a group signal or notice. The `kind` comes first; undefined fields are left out. */
const tagged = (kind: GroupTag, fields: object): string => JSON.stringify({ kind, ...fields });
const payload = (kind: GroupTag, fields: object): string =>
  tagged(kind, { protocolVersion: GROUP_PROTOCOL_VERSION, ...fields });

type Invited = { protocolVersion: number; groupId: GroupId; groupName: string; createdBy: Did; createdAt: Time };

const cut = (name: string) => name.slice(0, MAX_PERSON_NAME_LENGTH_IN_MESSAGES);
const by = (byDid: Did, byName: string) => ({ byDid, byName: cut(byName) });
const normal = (did: Did) => normalizeDid(did) || did;

/**
 * An invitation to a group. `at` is the time at which the user let the person in, which is before anything that they wrote there. The list
 * of removed people is left out, because it may have thousands of entries, and is in the group's log anyway.
 */
export const invitePayload = (group: Group, { at, ...soFar }: SharedState & { at?: Time } = {}): string => {
  const protocolVersion = parseGroupProtocolVersion(group.protocolVersion);
  return payload('group_invite', {
    protocolVersion,
    epoch: group.epoch || 1,
    groupId: group.id,
    groupName: group.name,
    members: group.members,
    createdBy: group.createdBy,
    createdAt: group.createdAt,
    crypto: groupSuiteForVersion(protocolVersion) ?? 'sender_keys_v1',
    avatarRef: group.avatarRef,
    notice: group.notice,
    muteAll: Boolean(group.muteAll),
    admins: group.admins ?? [],
    ...soFar,
    at,
  });
};

/**
 * The notice about an invitation in the chat. It has only a few fields: the rest is in the group's log, and the sender could make it
 * arbitrarily long.
 */
export const invitedPayload = (invited: Invited): string => {
  const { protocolVersion, groupId, groupName, createdBy, createdAt } = invited;
  return tagged('group_invite', { protocolVersion, groupId, groupName, createdBy, createdAt });
};

/** The notice about an invitation to a group that only a newer app can read. */
export const unsupportedPayload = (protocolVersion: number): string => tagged('group_invite', { protocolVersion });

export const senderKeyPayload = (distribution: Distribution, soFar: SharedState = {}): string =>
  payload('group_sk_dist', { distribution, ...soFar });

/**
 * With `chainId`, requests the sender key with this id. With `taken`, requests group messages that are older than the sender key that the
 * user has: `taken` lists the times at which the gateway accepted them.
 */
export const skRequestPayload = (
  groupId: GroupId,
  more: { chainId?: string; seq?: number; taken?: readonly Time[] } = {},
): string => payload('group_sk_request', { groupId, ...more });

/**
 * Sends group messages again to one member who could not read them. Of the requested messages, `unsent` names those that their writer has
 * unsent, and `gone` those that the writer's app does not have any more. `lostKey` is the id of a requested key that the writer's app has
 * lost; the member should then request the messages instead of the key.
 */
export const missedPayload = (
  groupId: GroupId,
  answer: {
    texts?: readonly string[];
    unsent?: readonly Time[];
    gone?: readonly Time[];
    lostKey?: string;
  },
): string => tagged('group_missed', { groupId, ...answer });

/** Tells the present members the group's new invite link. */
export const linkPayload = (groupId: GroupId, inviteLink: InviteLink): string =>
  tagged('group_link', { groupId, inviteLink });

/** Asks a member to let the user into the group. Without a valid token of the invite link, nobody is let in. */
export const joinPayload = (groupId: GroupId, memberDid: Did, memberName: string, token?: string): string =>
  payload('group_join', { groupId, memberDid, memberName: cut(memberName), token });

export const leavePayload = (groupId: GroupId, leaverDid: Did, leaverName: string): string =>
  payload('group_leave', { groupId, leaverDid, leaverName: cut(leaverName) });

export const dissolvePayload = (groupId: GroupId, byDid: Did): string => payload('group_dissolve', { groupId, byDid });

/** The notice about new members. With `byLink`, they joined by the invite link, according to the member who let them in. */
export const addPayload = (
  groupId: GroupId,
  added: readonly Did[],
  addedNames: readonly string[],
  byDid: Did,
  byName: string,
  byLink?: true,
): string => payload('group_add', { groupId, added, addedNames: addedNames.map(cut), ...by(byDid, byName), byLink });

export const renamePayload = (groupId: GroupId, name: string, byDid: Did, byName: string): string =>
  payload('group_rename', { groupId, name: name.slice(0, MAX_GROUP_NAME_LENGTH), ...by(byDid, byName) });

export const avatarPayload = (groupId: GroupId, avatar: MediaDescriptor, byDid: Did, byName: string): string =>
  payload('group_avatar', { groupId, avatar, ...by(byDid, byName) });

export const kickPayload = (groupId: GroupId, kickedDid: Did, kickedName: string, byDid: Did, byName: string): string =>
  payload('group_kick', { groupId, kickedDid, kickedName: cut(kickedName), ...by(byDid, byName) });

export const noticePayload = (
  groupId: GroupId,
  notice: string,
  byDid: Did,
  byName: string,
  updatedAt = Date.now(),
): string =>
  payload('group_notice', {
    groupId,
    notice: notice.slice(0, MAX_GROUP_ANNOUNCEMENT_LENGTH),
    ...by(byDid, byName),
    updatedAt,
  });

export const transferPayload = (
  groupId: GroupId,
  newOwnerDid: Did,
  newOwnerName: string,
  byDid: Did,
  byName: string,
): string => payload('group_transfer', { groupId, newOwnerDid, newOwnerName: cut(newOwnerName), ...by(byDid, byName) });

export const muteAllPayload = (groupId: GroupId, muteAll: boolean, byDid: Did, byName: string): string =>
  payload('group_mute_all', { groupId, muteAll, ...by(byDid, byName) });

export const adminsPayload = (groupId: GroupId, admins: readonly Did[], byDid: Did, byName: string): string =>
  payload('group_set_admins', { groupId, admins: admins.map(normal), ...by(byDid, byName) });

/** The notice about a muted member. An `expiresAt` of 0 means without an end; a negative number means that the mute has ended. */
export const muteMemberPayload = (
  groupId: GroupId,
  targetDid: Did,
  targetName: string,
  expiresAt: Time,
  byDid: Did,
  byName: string,
): string =>
  payload('group_mute_member', {
    groupId,
    targetDid: normal(targetDid),
    targetName: cut(targetName),
    expiresAt: Number.isFinite(expiresAt) ? expiresAt : 0,
    ...by(byDid, byName),
  });

export const createdPayload = (groupName: string, n: number): string =>
  payload('group_created', { groupName: groupName.slice(0, MAX_GROUP_NAME_LENGTH), n: Math.max(1, Math.floor(n)) });

export const keySyncPayload = (groupName: string, seq: number, term: number | 'onchain'): string =>
  payload('group_key_sync', {
    groupName: groupName.slice(0, MAX_GROUP_NAME_LENGTH),
    seq: Math.floor(seq),
    term: term === 'onchain' ? term : Math.floor(term),
  });

export const seqFallbackPayload = (seq: number, long: boolean): string =>
  payload('group_seq_fallback', { seq: Math.floor(seq), long });
