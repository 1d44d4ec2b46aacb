/** The roles in a group and what each of them may do. */
import { includesDid, normalizeDid, sameDid } from '../../foundation/did';
import type { Did, GroupRecord } from '../../foundation/records';
import { type Group, isBanned } from './bans';

/** The maximum number of members of a group, including the user. */
export const MAX_GROUP_MEMBERS = 200;

export const MUTE_DURATIONS_MS = { '1h': 3_600_000, '24h': 86_400_000, '7d': 604_800_000 } as const;

export type GroupRole = 'owner' | 'admin' | 'member';

export function groupRoleOf(did: Did, createdBy: Did | undefined, admins?: readonly Did[]): GroupRole {
  if (sameDid(did, createdBy)) return 'owner';
  return includesDid(admins, did) ? 'admin' : 'member';
}

/** Whether this person is a member. The owner always is, even if the list of members does not contain them; removed people never are. */
export function isGroupMember(
  group: Pick<Group, 'members' | 'createdBy' | 'bannedDids'> | null | undefined,
  did: Did | null | undefined,
): boolean {
  if (!group || !did || isBanned(group.bannedDids, normalizeDid(did))) return false;
  return sameDid(group.createdBy, did) || includesDid(group.members, did);
}

export const canKickMember = (actor: GroupRole, target: GroupRole): boolean =>
  actor === 'owner' ? target !== 'owner' : actor === 'admin' && target === 'member';
export const canMuteMember = canKickMember;

export const canEditGroupInfo = (role: GroupRole): boolean => role !== 'member';
export const canManageInviteLink = canEditGroupInfo;

export const canSetAdmins = (role: GroupRole): boolean => role === 'owner';
export const canTransferOwnership = canSetAdmins;
export const canDissolveGroup = canSetAdmins;
export const canMuteAll = canSetAdmins;

/** Whether this member is muted. If the stored time is 0, the mute has no end. */
export function isMemberMuted(mutedMembers: GroupRecord['mutedMembers'], did: Did, now = Date.now()): boolean {
  const until = mutedMembers?.[normalizeDid(did)];
  return until !== undefined && (until === 0 || now < until);
}
