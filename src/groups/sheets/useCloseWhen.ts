import { useEffect } from 'react';

/**
 * What a sheet is about can end while it is open. Then it is closed for good, and does not come back with the next one.
 */
export function useCloseWhen(isGone: boolean, onClose: () => void): void {
  useEffect(() => {
    if (isGone) onClose();
  }, [isGone, onClose]);
}
