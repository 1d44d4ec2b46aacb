import type { AppState } from '../../foundation/app';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import type { Contact } from '../../foundation/records';
import { isBlocked } from './blocklist';

/** The people whom the user knows and has not blocked. Strangers who merely wrote are no friends yet. */
export const selectFriends = ({
  contacts,
  blockedPeers,
}: Pick<AppState, 'contacts' | 'blockedPeers'>): readonly Contact[] =>
  contacts.filter(
    ({ did, isAi, isGroup, unconfirmed }) =>
      !isAi && !isGroup && !unconfirmed && isPersonDid(did) && !isBlocked(blockedPeers, normalizeDid(did)),
  );
