import { useState } from 'react';
import { useServices } from '../../foundation/app';
import { didShortCode, normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';

/**
 * Returns what distinguishes people of the same name in a list: the handle if this device knows it, otherwise a short code from their DID.
 */
export function usePersonCodes(): (did: Did) => string {
  const { quorIdService } = useServices();
  const [handles] = useState(() => quorIdService.loadRegistry().byDid);
  return (did) => {
    const handle = handles[normalizeDid(did)];
    return handle ? `@${handle}` : didShortCode(did);
  };
}
