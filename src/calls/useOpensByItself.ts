import { useState } from 'react';

/**
 * True if a call or meeting opened without an action of the user, and not from its small window. Its screen then ignores taps at first,
 * because the user may be tapping something else.
 */
export function useOpensByItself(isSmall: boolean): boolean {
  const [isFirst, setFirst] = useState(true);
  if (isSmall && isFirst) setFirst(false);
  return isFirst;
}
