/**
 * Decides whether a change of a group is allowed, and what the group is afterwards. All members' apps and the gateway
 * use it, so everybody who has read the same log sees the same group. Pure: the same group, change, actor and time
 * always give the same result.
 */
import { normalizeDid, PERSON_DID_PATTERN, sameDid, toDidSet, withoutDid } from '../../foundation/did';
import { normalizeGroupName } from '../../foundation/groupName';
import type { Did, GroupId } from '../../foundation/records';
import { type Group, isBanned, withBan } from './bans';
import type { GroupChange } from './groupChange';
import { groupIdOf } from './groupId';
import {
  addPayload,
  adminsPayload,
  avatarPayload,
  createdPayload,
  dissolvePayload,
  kickPayload,
  leavePayload,
  MAX_GROUP_ANNOUNCEMENT_LENGTH,
  MAX_GROUP_NAME_LENGTH,
  muteAllPayload,
  muteMemberPayload,
  noticePayload,
  renamePayload,
  transferPayload,
} from './groupPayloads';
import { GROUP_PROTOCOL_VERSION } from './groupProtocol';
import {
  canDissolveGroup,
  canEditGroupInfo,
  canKickMember,
  canManageInviteLink,
  canMuteAll,
  canMuteMember,
  canSetAdmins,
  canTransferOwnership,
  groupRoleOf,
  MAX_GROUP_MEMBERS,
} from './roles';

/** The group after the change, and the notice for the chat. Some changes have no notice. */
export type Reduced = { record: Group; row?: string };
export type Verdict = Reduced | 'repeat' | 'refused';

/** The person who made a change, proven by its signature, and the name that they gave themselves. */
export type Actor = { did: Did; name?: string };

const people = (dids: readonly Did[]): Did[] => [...toDidSet(dids)].filter((did) => PERSON_DID_PATTERN.test(did));

/** Creates a group from the first commit of its log. Null if the commit is invalid or belongs to another group. */
export function foundGroup(groupId: GroupId, change: GroupChange, by: Actor, at: number): Reduced | null {
  if (change.kind !== 'create' || !sameDid(groupIdOf(by.did, change.random), groupId)) return null;
  const founder = normalizeDid(by.did);
  const members = [founder, ...withoutDid(people(change.dids), founder)];
  if (members.length > MAX_GROUP_MEMBERS) return null;
  const name = normalizeGroupName(change.name.slice(0, MAX_GROUP_NAME_LENGTH));
  const record: Group = {
    id: normalizeDid(groupId),
    name,
    members,
    createdBy: founder,
    createdAt: at,
    bannedDids: [],
    protocolVersion: GROUP_PROTOCOL_VERSION,
    epoch: 1,
    muteAll: false,
    link: change.link,
  };
  return { record, row: createdPayload(name, members.length) };
}

/** Removes a person from the group's lists of members, admins and muted members. */
export function withoutMember(group: Group, did: Did): Group {
  if (!group.members.includes(did)) return group;
  const { [did]: _, ...mutedMembers } = group.mutedMembers ?? {};
  return {
    ...group,
    members: group.members.filter((one) => one !== did),
    admins: withoutDid(group.admins, did),
    mutedMembers,
  };
}

/** Makes this member the owner. Their mute ends, because nobody could unmute an owner. */
export function ownedBy(group: Group, did: Did): Group {
  const { [did]: _, ...mutedMembers } = group.mutedMembers ?? {};
  return { ...group, createdBy: did, admins: withoutDid(group.admins, did), mutedMembers };
}

/** Applies a change of the group that the person `by` made at the time `at`. */
export function reduceGroup(group: Group, change: GroupChange, by: Actor, at: number): Verdict {
  const me = normalizeDid(by.did);
  const { id } = group;
  const has = (did: Did) => group.members.includes(did);
  if (group.isClosed || !has(me)) return 'refused';
  const name = by.name ?? '';
  const role = groupRoleOf(me, group.createdBy, group.admins);
  const roleOf = (did: Did) => groupRoleOf(did, group.createdBy, group.admins);

  switch (change.kind) {
    case 'create':
      return 'refused';

    case 'add': {
      const named = new Map(change.dids.map((did, i) => [normalizeDid(did), change.names[i] ?? '']));
      const allowed = people(change.dids).filter((did) => !isBanned(group.bannedDids, did));
      const added = allowed.filter((did) => !has(did));
      if (!added.length) return allowed.length ? 'repeat' : 'refused';
      if (group.members.length + added.length > MAX_GROUP_MEMBERS) return 'refused';
      const names = added.map((did) => named.get(did) ?? '');
      return {
        record: { ...group, members: [...group.members, ...added] },
        row: addPayload(id, added, names, me, name, change.byLink),
      };
    }

    case 'kick': {
      const did = normalizeDid(change.did);
      if (did === me || !PERSON_DID_PATTERN.test(did) || !canKickMember(role, roleOf(did))) return 'refused';
      if (isBanned(group.bannedDids, did)) return 'repeat';
      // When a member is removed, the group gets a new invite link. But if the link was revoked since the sender wrote this change, the
      // group stays without one.
      const link = group.link && change.link;
      return {
        record: { ...withoutMember(group, did), bannedDids: withBan(group.bannedDids, did), link },
        // People who never were members can be banned, too. The chat gets no notice about such a ban, because there may
        // be thousands.
        row: has(did) ? kickPayload(id, did, change.name, me, name) : undefined,
      };
    }

    case 'leave': {
      const row = leavePayload(id, me, name);
      const left = withoutMember(group, me);
      if (role !== 'owner') return { record: left, row };
      const heir = left.admins?.[0] ?? left.members[0];
      if (!heir) return { record: { ...group, isClosed: true }, row };
      return { record: ownedBy(left, heir), row };
    }

    case 'rename': {
      const given = change.name.trim().slice(0, MAX_GROUP_NAME_LENGTH);
      if (!canEditGroupInfo(role) || !given) return 'refused';
      const next = normalizeGroupName(given);
      if (next === group.name) return 'repeat';
      return { record: { ...group, name: next }, row: renamePayload(id, given, me, name) };
    }

    case 'avatar':
      if (!canEditGroupInfo(role)) return 'refused';
      if (change.avatar.cid === group.avatarRef?.cid) return 'repeat';
      return { record: { ...group, avatarRef: change.avatar }, row: avatarPayload(id, change.avatar, me, name) };

    case 'notice': {
      if (!canEditGroupInfo(role)) return 'refused';
      const text = change.text.trim().slice(0, MAX_GROUP_ANNOUNCEMENT_LENGTH);
      if (text === (group.notice?.text ?? '')) return 'repeat';
      const notice = text ? { text, updatedAt: at, updatedBy: me, updatedByName: name } : undefined;
      return { record: { ...group, notice }, row: noticePayload(id, text, me, name, at) };
    }

    case 'admins': {
      if (!canSetAdmins(role)) return 'refused';
      const admins = people(change.dids).filter((did) => has(did) && did !== me);
      if (String(admins) === String(group.admins ?? [])) return 'repeat';
      return { record: { ...group, admins }, row: adminsPayload(id, admins, me, name) };
    }

    case 'transfer': {
      const did = normalizeDid(change.did);
      if (!canTransferOwnership(role) || !has(did)) return 'refused';
      if (did === me) return 'repeat';
      return {
        record: ownedBy(group, did),
        row: transferPayload(id, did, change.name, me, name),
      };
    }

    case 'mute_all':
      if (!canMuteAll(role)) return 'refused';
      if (change.muteAll === group.muteAll) return 'repeat';
      return { record: { ...group, muteAll: change.muteAll }, row: muteAllPayload(id, change.muteAll, me, name) };

    case 'mute': {
      const did = normalizeDid(change.did);
      if (did === me || !has(did) || !canMuteMember(role, roleOf(did))) return 'refused';
      const { [did]: old, ...others } = group.mutedMembers ?? {};
      const until = change.expiresAt === 0 || change.expiresAt > at ? change.expiresAt : undefined;
      if (until === old) return 'repeat';
      return {
        record: { ...group, mutedMembers: until === undefined ? others : { ...others, [did]: until } },
        row: muteMemberPayload(id, did, change.name, until ?? -1, me, name),
      };
    }

    case 'link':
      if (!canManageInviteLink(role)) return 'refused';
      return change.link?.hash === group.link?.hash ? 'repeat' : { record: { ...group, link: change.link } };

    case 'dissolve':
      return canDissolveGroup(role)
        ? { record: { ...group, isClosed: true }, row: dissolvePayload(id, me) }
        : 'refused';
  }
}
