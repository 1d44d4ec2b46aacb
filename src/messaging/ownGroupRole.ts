/** How the user stands to a group. */
import type { AppState } from '../foundation/app';
import type { Contact, GroupRecord } from '../foundation/records';
import { type GroupRole, groupRoleOf, isGroupMember } from '../protocol/groups/roles';
import { findGroup } from './contactList';

export type GroupStatus = 'open' | 'asked' | 'removed' | 'dissolved';

/** "asked" also while nothing but the name of the group is known here. */
export function groupStatusOf(contact: Contact, group: GroupRecord | undefined): GroupStatus {
  if (contact.groupClosed || group?.isClosed) return 'dissolved';
  if (contact.removedFromGroup) return 'removed';
  return !group || group.isProvisional || group.standing === 'asked' ? 'asked' : 'open';
}

/** Null where there is nothing that the user could do: no group, or none that they are in. */
export function ownGroupRole(
  { groups, myIdentity }: Pick<AppState, 'groups' | 'myIdentity'>,
  contact: Contact,
): GroupRole | null {
  const group = contact.isGroup ? findGroup(groups, contact.did) : undefined;
  if (!group || !isGroupMember(group, myIdentity?.did) || groupStatusOf(contact, group) !== 'open') return null;
  return groupRoleOf(myIdentity!.did, group.createdBy, group.admins);
}
