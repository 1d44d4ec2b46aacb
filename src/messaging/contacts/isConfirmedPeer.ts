/** Distinguishes friends from strangers who have only written to the user. */
import type { AppState } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { didFallbackName } from '../../foundation/displayNames';
import type { Contact, Did, FriendRequest } from '../../foundation/records';
import { ensureContact, findContact, updateContact } from '../contactList';
import { messagesOf } from '../conversations';
import { requestTo } from './friendRequests';

type Contacts = readonly Contact[];

/**
 * Whether this person is a friend, or the user has sent them a friend request. Only such people get the user's profile, presence, moments
 * and direct connections.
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

/**
 * Whether this person's device probably has the user in its contacts: the two are friends, or the person has written or sent a friend
 * request. A device rings only for callers whom it knows.
 */
export function isKnownTo(
  { contacts, friendReqs, conversations }: Pick<AppState, 'contacts' | 'friendReqs' | 'conversations'>,
  did: Did,
): boolean {
  const contact = findContact(contacts, did);
  if (contact && !contact.unconfirmed && !contact.unanswered) return true;
  if (friendReqs.some((request) => request.direction === 'in' && sameDid(request.did, did))) return true;
  return messagesOf(conversations, did).some((message) => !message.isSelf && !message.isSystem);
}

/** Adds a chat for a person who has written: a stranger, or somebody whose chat the user deleted. */
export const addUnconfirmed = (contacts: Contacts, did: Did, name = didFallbackName(did)): Contacts =>
  ensureContact(contacts, did, name, '🙂', { unconfirmed: true });

/**
 * Makes a person a friend of the user, also if the two have exchanged messages before. Existing friends keep their name and picture, which
 * only encrypted signals may change.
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
