import type { AppState } from '../../foundation/app';
import { isPersonDid, sameDid } from '../../foundation/did';
import type { Contact } from '../../foundation/records';
import { isBlocked } from './blocklist';

/** The user's friends: contacts who are neither strangers nor blocked. */
export const selectFriends = ({
  contacts,
  blockedPeers,
  myIdentity,
}: Pick<AppState, 'contacts' | 'blockedPeers' | 'myIdentity'>): readonly Contact[] =>
  contacts.filter(
    ({ did, isAi, isGroup, unconfirmed }) =>
      !(isAi || isGroup || unconfirmed) &&
      isPersonDid(did) &&
      !sameDid(did, myIdentity?.did) &&
      !isBlocked(blockedPeers, did),
  );
