import type { AppState } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { contactByDid } from '../foundation/contactByDid';
import { isPersonDid, normalizeDid, sameDid, withoutDid } from '../foundation/did';
import { contactOrDidName } from '../foundation/displayNames';
import type { Contact, Did, GroupId, GroupRecord } from '../foundation/records';
import { isLinkExpired } from '../protocol/groups/groupId';

export const findContact: (contacts: readonly Contact[], did: Did) => Contact | undefined = contactByDid;

export const displayNameForDid = (contacts: readonly Contact[], did: Did): string =>
  contactOrDidName(findContact(contacts, did), did);

/** Whether signals can be sent directly to this contact. True for people, and false for groups, channels and assistants. */
export function takesSignals(contacts: readonly Contact[], did: Did): boolean {
  const contact = findContact(contacts, did);
  return isPersonDid(did) && !contact?.isAi && !contact?.isGroup;
}

export const findGroup = (groups: readonly GroupRecord[], groupId: GroupId): GroupRecord | undefined =>
  groups.find((group) => sameDid(group.id, groupId));

export type NotJoinedReason = 'asked' | 'linkOver' | 'full' | 'long' | 'outdated';

/**
 * Why the user cannot write to this group yet: their request to join is unanswered, the link by which they asked has ended, the group is
 * full, its log is so long that the user must first agree to load it, or it needs a newer version of the app. Null if none of these
 * applies.
 */
export function whyNotJoined(groups: readonly GroupRecord[], { isGroup, did }: Contact): NotJoinedReason | null {
  const group = isGroup ? findGroup(groups, did) : undefined;
  if (group?.isLong) return 'long';
  if (group?.needsUpdate) return 'outdated';
  if (group?.standing !== 'asked') return null;
  if (group.isFull) return 'full';
  return group.link && isLinkExpired(group.link, sharedNow()) ? 'linkOver' : 'asked';
}

/** The number of people in a group. Counts the user, whether `memberDids` contains them or not. */
export const groupMemberCount = (memberDids: readonly Did[] | undefined, me?: Did): number =>
  withoutDid(memberDids, me).length + 1;

/** The prefixes by which a group id is recognised. */
const GROUP_ID_PREFIX = /^(did:quor:group:|group:|did:group:)/;

/** Adds a person or group to the contacts unless they are there already. */
export function ensureContact(
  contacts: readonly Contact[],
  did: Did,
  name: string,
  emoji = '🙂',
  more: Partial<Contact> = {},
): readonly Contact[] {
  if (!did || findContact(contacts, did)) return contacts;
  const isGroup = GROUP_ID_PREFIX.test(did);
  const contact: Contact = {
    did: normalizeDid(did) || did,
    name,
    avatarEmoji: isGroup ? '👥' : emoji,
    ...(isGroup && { isGroup }),
    ...more,
  };
  return [...contacts, contact];
}

/** Changes one contact. Returns the same list if the contact does not exist or did not change. */
export function updateContact(
  contacts: readonly Contact[],
  did: Did,
  change: (contact: Contact) => Contact,
): readonly Contact[] {
  const index = contacts.findIndex((contact) => sameDid(contact.did, did));
  const next = index < 0 ? undefined : change(contacts[index]!);
  return next && next !== contacts[index] ? contacts.with(index, next) : contacts;
}

/** Removes the mark `unconfirmed` from a person or group, for example because the user has written to them. */
export const withAnswered = (contacts: readonly Contact[], did: Did): readonly Contact[] =>
  updateContact(contacts, did, (contact) => (contact.unconfirmed ? { ...contact, unconfirmed: false } : contact));

/**
 * Whether the user takes part in a group. False only if a stranger brought the user into the group and the user has not written there yet.
 * Until then the user's device sends nothing to the group, so that strangers cannot find out whether the device is in use. If the user has
 * deleted the chat, the group's record says whether they had written there.
 */
export function hasAnswered({ groups, contacts }: Pick<AppState, 'groups' | 'contacts'>, groupId: GroupId): boolean {
  const contact = findContact(contacts, groupId);
  return contact ? !contact.unconfirmed : findGroup(groups, groupId)?.standing !== 'unconfirmed';
}

/**
 * Creates the contact for a group. `memberDids` leaves out the user. If the user was removed from the group, the contact keeps the last
 * known members.
 */
function groupEntry(group: GroupRecord, me: Did | undefined, old?: Contact): Contact {
  const { name, avatarRef, isProvisional } = group;
  const isOut = !isProvisional && !group.members.length;
  // Use the disappearing timer of the group's record only if it is newer than that of the contact: the user may have just changed the timer
  // in the chat, and the group's record is updated a moment later.
  const timer = group.timer && { ...group.timer, setAt: Math.min(group.timer.setAt, sharedNow()) };
  const isNews = timer && timer.setAt > (old?.expireSetAt ?? 0);
  return {
    ...old,
    did: normalizeDid(group.id),
    avatarEmoji: '👥',
    isGroup: true,
    name: (isProvisional && old?.name) || name,
    avatarRef: isProvisional ? (avatarRef ?? old?.avatarRef) : avatarRef,
    memberDids: isOut || (isProvisional && old) ? old?.memberDids : withoutDid(group.members, me),
    removedFromGroup: isOut || undefined,
    groupClosed: group.isClosed,
    muteAll: group.muteAll || undefined,
    ...(isNews && { expireAfterSec: timer.seconds, expireSetAt: timer.setAt }),
  };
}

/** Adds a group to the contacts or updates it. Returns the same list if nothing changed. */
export function upsertGroupContact(contacts: readonly Contact[], group: GroupRecord, me?: Did): readonly Contact[] {
  if (!findContact(contacts, group.id)) {
    const entry = groupEntry(group, me);
    return [...contacts, group.standing === 'unconfirmed' ? { ...entry, unconfirmed: true } : entry];
  }
  return updateContact(contacts, group.id, (old) => {
    const next = groupEntry(group, me, old);
    const isSame = (Object.keys(next) as (keyof Contact)[]).every(
      (field) => next[field] === old[field] || JSON.stringify(next[field]) === JSON.stringify(old[field]),
    );
    return isSame ? old : next;
  });
}
