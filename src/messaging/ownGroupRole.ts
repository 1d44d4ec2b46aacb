/** Whether the user is a member of a group, and as what. */
import type { AppState } from '../foundation/app';
import type { Contact, GroupRecord } from '../foundation/records';
import { type GroupRole, groupRoleOf, isGroupMember } from '../protocol/groups/roles';
import { findGroup } from './contactList';

/** 'outdated': the group was changed in a way that this version of the app does not know. The user can only leave it. */
export type GroupStatus = 'open' | 'outdated' | 'asked' | 'removed' | 'dissolved';

/** The user's status in a group. 'asked': the user has asked to join, or this device has not read the group's log yet. */
export function groupStatusOf(contact: Contact, group: GroupRecord | undefined): GroupStatus {
  if (contact.groupClosed || group?.isClosed) return 'dissolved';
  if (contact.removedFromGroup) return 'removed';
  if (!group || group.isProvisional || group.standing === 'asked') return 'asked';
  return group.needsUpdate ? 'outdated' : 'open';
}

/** The user's role in a group. Null if they do not belong to it yet, or no longer, or if the group was dissolved. */
export function ownGroupRole(
  { groups, myIdentity }: Pick<AppState, 'groups' | 'myIdentity'>,
  contact: Contact,
): GroupRole | null {
  const group = contact.isGroup ? findGroup(groups, contact.did) : undefined;
  if (!group || !isGroupMember(group, myIdentity?.did)) return null;
  const status = groupStatusOf(contact, group);
  if (status !== 'open') return status === 'outdated' ? 'member' : null;
  return groupRoleOf(myIdentity!.did, group.createdBy, group.admins);
}
