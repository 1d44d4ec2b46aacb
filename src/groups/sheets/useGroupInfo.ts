import { useMemo } from 'react';
import { useApp } from '../../foundation/app';
import { normalizeDid, toDidSet } from '../../foundation/did';
import { contactDisplayName, didFallbackName, displayNickname, groupDisplayName } from '../../foundation/displayNames';
import type { Contact, Did, GroupId, GroupNotice, GroupRecord, Identity } from '../../foundation/records';
import { findContact, findGroup } from '../../messaging/contactList';
import { groupStatusOf } from '../../messaging/ownGroupRole';
import { selectNamed } from '../../messaging/selectNamed';
import { type GroupRole, groupRoleOf, isMemberMuted } from '../../protocol/groups/roles';
import { useNow } from '../../ui/useNow';

export type GroupMember = {
  did: Did;
  name: string;
  /** The member's entry in the contact list, which has the picture. For members who are not in the list, an entry is made here. */
  contact: Contact;
  isSelf: boolean;
  role: GroupRole;
  isMuted: boolean;
};

type Shown = {
  groupId: GroupId;
  name: string;
  /** The group's entry in the contact list, with its picture and the user's settings for the chat. */
  contact: Contact;
  notice?: GroupNotice;
  /** Whether only the owner may write in the group. */
  isMutedAll: boolean;
  role: GroupRole;
  /** All members, the user first. */
  members: readonly GroupMember[];
};

/**
 * What the screens show of a group that the user can change. It also contains the stored group (`group`), which is needed to make changes.
 */
export type OpenGroup = Shown & { status: 'open'; group: GroupRecord };
export type GroupInfo = OpenGroup | (Shown & { status: 'outdated' | 'asked' | 'removed' | 'dissolved' });

function membersOf(
  contact: Contact,
  group: GroupRecord | undefined,
  { contacts, me, isMember, now }: { contacts: readonly Contact[]; me: Identity; isMember: boolean; now: number },
): GroupMember[] {
  // If the user was removed, still show who was in the group.
  const others = toDidSet(isMember && group?.members.length ? group.members : contact.memberDids);
  others.delete(normalizeDid(me.did));
  const about = (did: Did) => ({
    did,
    role: groupRoleOf(did, group?.createdBy, group?.admins),
    isMuted: isMemberMuted(group?.mutedMembers, did, now),
  });
  const self = { name: displayNickname(me.nickname), isSelf: true };
  return [
    ...(isMember ? [{ ...about(me.did), ...self, contact: { did: me.did, name: me.nickname } }] : []),
    ...[...others].map((did) => {
      const known = findContact(contacts, did) ?? { did, name: didFallbackName(did) };
      return { ...about(did), name: contactDisplayName(known), isSelf: false, contact: known };
    }),
  ];
}

/** Returns the group as the screens show it, or null if it is not in the chat list. */
export function useGroupInfo(groupId: GroupId): GroupInfo | null {
  const me = useApp((state) => state.myIdentity);
  const contacts = useApp(selectNamed);
  const contact = useApp((state) => findContact(state.contacts, groupId));
  const group = useApp((state) => findGroup(state.groups, groupId));
  const now = useNow('minute');
  return useMemo(() => {
    if (!me || !contact?.isGroup) return null;
    const status = groupStatusOf(contact, group);
    const shown = {
      groupId: contact.did,
      name: group?.name || contactDisplayName(contact) || groupDisplayName(''),
      contact,
      notice: group?.notice?.text.trim() ? group.notice : undefined,
      isMutedAll: group?.muteAll === true,
      role: status === 'outdated' ? 'member' : groupRoleOf(me.did, group?.createdBy, group?.admins),
      members: membersOf(contact, group, { contacts, me, isMember: status !== 'removed' && status !== 'asked', now }),
    };
    return status === 'open' && group ? { ...shown, status, group } : ({ ...shown, status } as GroupInfo);
  }, [me, contacts, contact, group, now]);
}
