/** Who is a friend, and who has only written to the user. */
import type { AppState } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { didFallbackName } from '../../foundation/displayNames';
import type { Contact, Did, FriendRequest } from '../../foundation/records';
import { ensureContact, findContact, updateContact } from '../contactList';
import { messagesOf } from '../conversations';
import { requestTo } from './friendRequests';

type Contacts = readonly Contact[];

/**
 * Whether the user knows this person: a contact who did more than write to the user, or somebody whom the user has asked.
 * Profile, presence, Moments and direct links are for them alone; a stranger only gets a row in the chat list.
 */
export function isConfirmedPeer(
  { contacts, friendReqs }: { contacts: Contacts; friendReqs: readonly FriendRequest[] },
  did: Did,
): boolean {
  const contact = findContact(contacts, did);
  if (contact?.isAi || contact?.isGroup) return false;
  if (contact && !contact.unconfirmed) return true;
  return requestTo(friendReqs, did) !== undefined;
}

/** Whether their device knows the user, as far as this one can tell: it rings for nobody else. */
export function isKnownTo(
  { contacts, friendReqs, conversations }: Pick<AppState, 'contacts' | 'friendReqs' | 'conversations'>,
  did: Did,
): boolean {
  const contact = findContact(contacts, did);
  if (contact && !contact.unconfirmed && !contact.unanswered) return true;
  if (friendReqs.some((request) => request.direction === 'in' && sameDid(request.did, did))) return true;
  return messagesOf(conversations, did).some((message) => !message.isSelf && !message.isSystem);
}

/** A row in the chat list for whoever writes: a stranger, or somebody whose chat the user has deleted. */
export const addUnconfirmed = (contacts: Contacts, did: Did, name = didFallbackName(did)): Contacts =>
  ensureContact(contacts, did, name, '🙂', { unconfirmed: true });

/**
 * The two are friends from here on, whether or not one had written before. Whoever is one already keeps name and picture: from then
 * on these come encrypted.
 */
export const confirmContact = (
  contacts: Contacts,
  did: Did,
  { name, avatarEmoji }: { name: string; avatarEmoji: string },
): Contacts =>
  updateContact(addUnconfirmed(contacts, did, name), did, (contact) => {
    const { archived, unconfirmed, unanswered } = contact;
    if (!archived && !unconfirmed && !unanswered) return contact;
    const named = unconfirmed ? { ...contact, name, avatarEmoji } : contact;
    return { ...named, archived: undefined, unconfirmed: undefined, unanswered: undefined };
  });
