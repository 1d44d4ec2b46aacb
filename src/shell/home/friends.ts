import type { AppState } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Contact, FriendRequest } from '../../foundation/records';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { awaitsAnswer, requestTo } from '../../messaging/contacts/friendRequests';
import { messagesOf } from '../../messaging/conversations';

/** Friends, groups and channels, but neither assistants nor blocked people nor strangers who wrote. */
export const humanContacts = ({
  contacts,
  blockedPeers,
}: Pick<AppState, 'contacts' | 'blockedPeers'>): readonly Contact[] =>
  contacts.filter((contact) => !contact.isAi && !contact.unconfirmed && !isBlocked(blockedPeers, contact.did));

type Requests = Pick<AppState, 'friendReqs'>;

/** How many friend requests wait for the user's answer. */
export const countRequests = ({ friendReqs }: Requests): number => friendReqs.filter(awaitsAnswer).length;

/** A friend request that the user has made, until it is answered. It may not have been sent yet. */
export const ownRequest = ({ friendReqs }: Requests): FriendRequest | undefined =>
  friendReqs.find((request) => request.direction === 'out');

type Begun = Pick<AppState, 'conversations' | 'drafts' | 'scheduledMessages' | 'friendReqs'>;

/**
 * A stranger with an empty conversation: neither side has written, and the user has no draft, scheduled message or friend request for
 * them. Such a contact appears when their app sends a signal, or when the user opens their chat.
 */
export const isSilentStranger = ({ did, unconfirmed, isGroup }: Contact, state: Begun): boolean =>
  unconfirmed === true &&
  !isGroup &&
  !state.drafts[normalizeDid(did)]?.trim() &&
  !state.scheduledMessages.some(({ conversationId }) => sameDid(conversationId, did)) &&
  !requestTo(state.friendReqs, did) &&
  messagesOf(state.conversations, did).every((message) => message.isSystem);

/** Whether the user has no chats except those with assistants. Then there is nothing to search. */
export const hasNoChats = (state: Begun & Pick<AppState, 'contacts'>): boolean =>
  state.contacts.every((contact) => contact.isAi || isSilentStranger(contact, state));
