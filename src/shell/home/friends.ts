/** Who counts as a friend in the lists of the home screen. */
import type { AppState } from '../../foundation/app';
import { normalizeDid, sameDid } from '../../foundation/did';
import type { Contact, FriendRequest } from '../../foundation/records';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { awaitsAnswer, requestTo } from '../../messaging/contacts/friendRequests';
import { messagesOf } from '../../messaging/conversations';

/** People, groups and channels; neither assistants nor strangers who merely wrote. */
export const humanContacts = ({
  contacts,
  blockedPeers,
}: Pick<AppState, 'contacts' | 'blockedPeers'>): readonly Contact[] =>
  contacts.filter((contact) => !contact.isAi && !contact.unconfirmed && !isBlocked(blockedPeers, contact.did));

type Requests = Pick<AppState, 'friendReqs'>;

/** People who wait for the user's answer. */
export const countRequests = ({ friendReqs }: Requests): number => friendReqs.filter(awaitsAnswer).length;

/** The user waits for somebody's answer. */
export const ownRequest = ({ friendReqs }: Requests): FriendRequest | undefined =>
  friendReqs.find((request) => request.direction === 'out');

type Begun = Pick<AppState, 'conversations' | 'drafts' | 'scheduledMessages' | 'friendReqs'>;

/**
 * Somebody whose app has told this one something, that they type perhaps, or whose chat the user has looked into. Neither side has
 * written anything, nor has the user begun to, or asked them to be a friend.
 */
export const isSilentStranger = ({ did, unconfirmed, isGroup }: Contact, state: Begun): boolean =>
  unconfirmed === true &&
  !isGroup &&
  !state.drafts[normalizeDid(did)]?.trim() &&
  !state.scheduledMessages.some(({ conversationId }) => sameDid(conversationId, did)) &&
  !requestTo(state.friendReqs, did) &&
  messagesOf(state.conversations, did).every((message) => message.isSystem);

/** Nothing to list and nothing to search: an assistant is no company. */
export const hasNobody = (state: Begun & Pick<AppState, 'contacts'>): boolean =>
  state.contacts.every((contact) => contact.isAi || isSilentStranger(contact, state));
