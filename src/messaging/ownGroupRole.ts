/** How the user stands to a group. */
import type { AppState } from '../foundation/app';
import type { Contact, GroupRecord } from '../foundation/records';
import { type GroupRole, groupRoleOf, isGroupMember } from '../protocol/groups/roles';
import { findGroup } from './contactList';

/** "outdated": it was changed in a way for which this app is too old. The user can leave it, and nothing else. */
export type GroupStatus = 'open' | 'outdated' | 'asked' | 'removed' | 'dissolved';

/** "asked" also while nothing but the name of the group is known here. */
export function groupStatusOf(contact: Contact, group: GroupRecord | undefined): GroupStatus {
  if (contact.groupClosed || group?.isClosed) return 'dissolved';
  if (contact.removedFromGroup) return 'removed';
  if (!group || group.isProvisional || group.standing === 'asked') return 'asked';
  return group.needsUpdate ? 'outdated' : 'open';
}

/** Null where there is nothing that the user could do: no group, or none that they are in. */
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
