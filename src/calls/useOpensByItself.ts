import { useState } from 'react';

/**
 * True until the user has opened the call or meeting from its small window. Until then, its screen ignores taps at first, because it may
 * have opened by itself while the user was tapping something else.
 */
export function useOpensByItself(isSmall: boolean): boolean {
  const [isFirst, setFirst] = useState(true);
  if (isSmall && isFirst) setFirst(false);
  return isFirst;
}
