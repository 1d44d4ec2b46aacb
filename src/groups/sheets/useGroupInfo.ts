/** A group as the screens show it. What cannot be done there is not in the answer, so no screen can offer it. */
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
  /** Gives the picture; made up for whoever is in no contact list. */
  contact: Contact;
  isSelf: boolean;
  role: GroupRole;
  isMuted: boolean;
};

type Shown = {
  groupId: GroupId;
  name: string;
  /** The group's entry in the contact list: its picture, and what the user chose for it. */
  contact: Contact;
  notice?: GroupNotice;
  /** Nobody but the owner may write. */
  isMutedAll: boolean;
  role: GroupRole;
  /** The user first. */
  members: readonly GroupMember[];
};

/** Only an open group has a record to act on. */
export type OpenGroup = Shown & { status: 'open'; group: GroupRecord };
export type GroupInfo = OpenGroup | (Shown & { status: 'outdated' | 'asked' | 'removed' | 'dissolved' });

function membersOf(
  contact: Contact,
  group: GroupRecord | undefined,
  { contacts, me, isMember, now }: { contacts: readonly Contact[]; me: Identity; isMember: boolean; now: number },
): GroupMember[] {
  // Whoever was removed keeps seeing who was there.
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

/** Null for a group that is not, or no longer, in the list of chats. */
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
