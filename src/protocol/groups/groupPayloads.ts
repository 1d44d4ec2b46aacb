/**
 * The small JSON texts of groups. Invitations, keys and requests travel with them from one member to another; what changed in a
 * group stands so in its rows, and is turned into a sentence when it is drawn.
 */
import { normalizeDid } from '../../foundation/did';
import { MAX_TOLD_NAME_LENGTH } from '../../foundation/nickname';
import type { Did, GroupId, GroupTimer, InviteLink, MediaDescriptor, Time } from '../../foundation/records';
import type { Group } from './bans';
import { GROUP_PROTOCOL_VERSION, groupSuiteForVersion, parseGroupProtocolVersion } from './groupProtocol';

export const GROUP_NAME_LENGTH = 32;
export const NOTICE_LENGTH = 1_000;

/** As the crypto core made it; nobody else reads it. */
export type Distribution = Readonly<Record<string, unknown>>;
/** How far its sender had read the group's log, and what they know beside it: a member who is behind can tell. */
export type KnownSoFar = { seq?: number; inviteLink?: InviteLink; timer?: GroupTimer };

/** Keys and requests for them. */
export const KEY_TAGS = ['group_sk_dist', 'group_sk_request'] as const;
/** What one member sends another. */
export const LETTER_TAGS = [...KEY_TAGS, 'group_invite', 'group_join', 'group_kick', 'group_missed'] as const;
export type LetterTag = (typeof LETTER_TAGS)[number];
/** What goes to a whole group, and what its rows say. */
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
export type GroupTag = LetterTag | OtherTag;

/** `kind` stands first; a field without a value is left out. */
const tagged = (kind: GroupTag, fields: object): string => JSON.stringify({ kind, ...fields });
const payload = (kind: GroupTag, fields: object): string =>
  tagged(kind, { protocolVersion: GROUP_PROTOCOL_VERSION, ...fields });

type Invited = { protocolVersion: number; groupId: GroupId; groupName: string; createdBy: Did; createdAt: Time };

const cut = (name: string) => name.slice(0, MAX_TOLD_NAME_LENGTH);
const by = (byDid: Did, byName: string) => ({ byDid, byName: cut(byName) });
const normal = (did: Did) => normalizeDid(did) || did;

/**
 * `at`: when the user let them in, and so before whatever they wrote there since. Whoever was removed stands in the log, and there may be
 * thousands.
 */
export const invitePayload = (group: Group, { at, ...soFar }: KnownSoFar & { at?: Time } = {}): string => {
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

/** What the chat notes of an invitation: all else of it stands in the log, and its sender could write any length. */
export const invitedPayload = (invited: Invited): string => {
  const { protocolVersion, groupId, groupName, createdBy, createdAt } = invited;
  return tagged('group_invite', { protocolVersion, groupId, groupName, createdBy, createdAt });
};

/** What is noted of somebody who wanted to bring the user into a group that only a newer app can read. */
export const unsupportedPayload = (protocolVersion: number): string => tagged('group_invite', { protocolVersion });

export const senderKeyPayload = (distribution: Distribution, soFar: KnownSoFar = {}): string =>
  payload('group_sk_dist', { distribution, ...soFar });

/**
 * `chainId` names the key that is missing. `taken`: the key is there, and these messages are older; the gateway took them at these times.
 */
export const skRequestPayload = (
  groupId: GroupId,
  more: { chainId?: string; seq?: number; taken?: readonly Time[] } = {},
): string => payload('group_sk_request', { groupId, ...more });

/**
 * Texts that went to the whole group, for one member who could not read them. Of those that they asked for, `unsent` and `gone` name the
 * rest: the writer has unsent them, or their app has them no more. `lostKey`: the writer has this key no more, and can be asked for the texts.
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

/** Tells those who belong to the group already of its new link. */
export const linkPayload = (groupId: GroupId, inviteLink: InviteLink): string =>
  tagged('group_link', { groupId, inviteLink });

/** Without a valid token nobody is let in. */
export const joinPayload = (groupId: GroupId, memberDid: Did, memberName: string, token?: string): string =>
  payload('group_join', { groupId, memberDid, memberName: cut(memberName), token });

export const leavePayload = (groupId: GroupId, leaverDid: Did, leaverName: string): string =>
  payload('group_leave', { groupId, leaverDid, leaverName: cut(leaverName) });

export const dissolvePayload = (groupId: GroupId, byDid: Did): string => payload('group_dissolve', { groupId, byDid });

/** `byLink`: they showed the link, as whoever let them in says. */
export const addPayload = (
  groupId: GroupId,
  added: readonly Did[],
  addedNames: readonly string[],
  byDid: Did,
  byName: string,
  byLink?: true,
): string => payload('group_add', { groupId, added, addedNames: addedNames.map(cut), ...by(byDid, byName), byLink });

export const renamePayload = (groupId: GroupId, name: string, byDid: Did, byName: string): string =>
  payload('group_rename', { groupId, name: name.slice(0, GROUP_NAME_LENGTH), ...by(byDid, byName) });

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
  payload('group_notice', { groupId, notice: notice.slice(0, NOTICE_LENGTH), ...by(byDid, byName), updatedAt });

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

/** 0: for good; below it: no longer. */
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
  payload('group_created', { groupName: groupName.slice(0, GROUP_NAME_LENGTH), n: Math.max(1, Math.floor(n)) });

export const keySyncPayload = (groupName: string, seq: number, term: number | 'onchain'): string =>
  payload('group_key_sync', {
    groupName: groupName.slice(0, GROUP_NAME_LENGTH),
    seq: Math.floor(seq),
    term: term === 'onchain' ? term : Math.floor(term),
  });

export const seqFallbackPayload = (seq: number, long: boolean): string =>
  payload('group_seq_fallback', { seq: Math.floor(seq), long });
