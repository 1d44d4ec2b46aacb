/** Who counts as a friend in the lists of the home screen. */
import type { AppState } from '../../foundation/app';
import type { Contact } from '../../foundation/records';
import { isBlocked } from '../../messaging/contacts/blocklist';

/** People, groups and channels; neither assistants nor strangers who merely wrote. */
export const humanContacts = ({
  contacts,
  blockedPeers,
}: Pick<AppState, 'contacts' | 'blockedPeers'>): readonly Contact[] =>
  contacts.filter((contact) => !contact.isAi && !contact.unconfirmed && !isBlocked(blockedPeers, contact.did));

export const countRequests = ({ friendReqs }: Pick<AppState, 'friendReqs'>, direction: 'in' | 'out'): number =>
  friendReqs.filter((request) => request.direction === direction).length;

/** Nothing to list and nothing to search: an assistant is no company. */
export const hasNobody = ({ contacts }: Pick<AppState, 'contacts'>): boolean =>
  contacts.every((contact) => contact.isAi);
