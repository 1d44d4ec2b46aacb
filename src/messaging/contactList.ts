/** Looking people and groups up, and adding them to the contact list. */
import type { AppState } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { contactByDid } from '../foundation/contactByDid';
import { isPersonDid, normalizeDid, sameDid, withoutDid } from '../foundation/did';
import { contactOrDidName } from '../foundation/displayNames';
import type { Contact, Did, GroupId, GroupRecord } from '../foundation/records';
import { isOver } from '../protocol/groups/groupId';

export const findContact: (contacts: readonly Contact[], did: Did) => Contact | undefined = contactByDid;

export const displayNameForDid = (contacts: readonly Contact[], did: Did): string =>
  contactOrDidName(findContact(contacts, did), did);

/** Signals are for people: neither groups, channels nor assistants get any. */
export function takesSignals(contacts: readonly Contact[], did: Did): boolean {
  const contact = findContact(contacts, did);
  return isPersonDid(did) && !contact?.isAi && !contact?.isGroup;
}

export const findGroup = (groups: readonly GroupRecord[], groupId: GroupId): GroupRecord | undefined =>
  groups.find((group) => sameDid(group.id, groupId));

export type Outside = 'asked' | 'linkOver' | 'full' | 'long' | 'outdated';

/**
 * The group takes no text from the user until somebody lets them in. Nobody does once the link by which they asked has ended, or while the
 * group is full. A long log of a stranger's group waits for the user's word, and a group that was changed in a new way for an update of the app.
 */
export function askedToJoin(groups: readonly GroupRecord[], { isGroup, did }: Contact): Outside | null {
  const group = isGroup ? findGroup(groups, did) : undefined;
  if (group?.isLong) return 'long';
  if (group?.needsUpdate) return 'outdated';
  if (group?.standing !== 'asked') return null;
  if (group.isFull) return 'full';
  return group.link && isOver(group.link, sharedNow()) ? 'linkOver' : 'asked';
}

/** The user counts, though records of a group may leave them out. */
export const groupMemberCount = (memberDids: readonly Did[] | undefined, me?: Did): number =>
  withoutDid(memberDids, me).length + 1;

/** All forms in which a group id may be written. */
const GROUP_ID = /^(did:quor:group:|group:|did:group:)/;

/** Adds a person or group that is not there yet. */
export function ensureContact(
  contacts: readonly Contact[],
  did: Did,
  name: string,
  emoji = '🙂',
  more: Partial<Contact> = {},
): readonly Contact[] {
  if (!did || findContact(contacts, did)) return contacts;
  const isGroup = GROUP_ID.test(did);
  const contact: Contact = {
    did: normalizeDid(did) || did,
    name,
    avatarEmoji: isGroup ? '👥' : emoji,
    ...(isGroup && { isGroup }),
    ...more,
  };
  return [...contacts, contact];
}

/** The list with one entry changed; the same list when there is none or nothing changed. */
export function updateContact(
  contacts: readonly Contact[],
  did: Did,
  change: (contact: Contact) => Contact,
): readonly Contact[] {
  const index = contacts.findIndex((contact) => sameDid(contact.did, did));
  const next = index < 0 ? undefined : change(contacts[index]!);
  return next && next !== contacts[index] ? contacts.with(index, next) : contacts;
}

/** Whom the user answers, the user knows: a stranger who wrote first, or a group of strangers. */
export const withAnswered = (contacts: readonly Contact[], did: Did): readonly Contact[] =>
  updateContact(contacts, did, (contact) => (contact.unconfirmed ? { ...contact, unconfirmed: false } : contact));

/**
 * Strangers can bring anybody into a group. Before the user answers there, their device does nothing in it, so that nobody learns
 * whether it is in use. The chat may have been deleted since.
 */
export function hasAnswered({ groups, contacts }: Pick<AppState, 'groups' | 'contacts'>, groupId: GroupId): boolean {
  const contact = findContact(contacts, groupId);
  return contact ? !contact.unconfirmed : findGroup(groups, groupId)?.standing !== 'unconfirmed';
}

/** What the list says of a group. Its members are the others. Whoever was removed keeps seeing who was there. */
function groupEntry(group: GroupRecord, me: Did | undefined, old?: Contact): Contact {
  const { name, avatarRef, isProvisional } = group;
  const isOut = !isProvisional && !group.members.length;
  // What was just chosen in the chat reaches the record a moment later.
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

/** The same list when it says so already. */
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
