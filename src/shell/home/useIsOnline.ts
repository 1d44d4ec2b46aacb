import { useMemo } from 'react';
import { useApp } from '../../foundation/app';
import { normalizeDid, toDidSet } from '../../foundation/did';
import type { Contact } from '../../foundation/records';

/** For lists: everybody who is online is looked up once, not for every row. */
export function useIsOnline(): (contact: Contact) => boolean {
  const onlinePeerDids = useApp((state) => state.onlinePeerDids);
  return useMemo(() => {
    const online = toDidSet(onlinePeerDids);
    return ({ did, isAi, isGroup, isOnline }) =>
      !isAi && !isGroup && (isOnline === true || online.has(normalizeDid(did)));
  }, [onlinePeerDids]);
}
