import { useState } from 'react';
import { useServices } from '../../foundation/app';
import { didShortCode, normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';

/** What tells namesakes apart in a list: the handle where this device knows it, else a code. The directory is read once for all rows. */
export function usePersonCodes(): (did: Did) => string {
  const { quorIdService } = useServices();
  const [handles] = useState(() => quorIdService.loadRegistry().byDid);
  return (did) => {
    const handle = handles[normalizeDid(did)];
    return handle ? `@${handle}` : didShortCode(did);
  };
}
