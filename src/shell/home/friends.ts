/** Who counts as a friend in the lists of the home screen. */
import type { AppState } from '../../foundation/app';
import type { Contact, Conversations } from '../../foundation/records';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { awaitsAnswer } from '../../messaging/contacts/friendRequests';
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
export const hasAsked = ({ friendReqs }: Requests): boolean =>
  friendReqs.some((request) => request.direction === 'out');

/** Somebody whose app has told this one something, that they type perhaps, but who has not written anything. */
export const isSilentStranger = ({ did, unconfirmed, isGroup }: Contact, conversations: Conversations): boolean =>
  unconfirmed === true && !isGroup && messagesOf(conversations, did).every((message) => message.isSystem);

/** Nothing to list and nothing to search: an assistant is no company. */
export const hasNobody = ({ contacts, conversations }: Pick<AppState, 'contacts' | 'conversations'>): boolean =>
  contacts.every((contact) => contact.isAi || isSilentStranger(contact, conversations));
