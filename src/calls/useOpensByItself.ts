import { useState } from 'react';

/** A call or meeting opens by itself, perhaps under a finger. Whoever makes it large again does so by a press, and goes on at once. */
export function useOpensByItself(isSmall: boolean): boolean {
  const [isFirst, setFirst] = useState(true);
  if (isSmall && isFirst) setFirst(false);
  return isFirst;
}
