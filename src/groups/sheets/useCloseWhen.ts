import { useEffect } from 'react';

/**
 * Closes a sheet when the thing that it shows no longer exists, such as an announcement that was deleted. Otherwise the sheet would appear
 * again with the next announcement.
 */
export function useCloseWhen(isGone: boolean, onClose: () => void): void {
  useEffect(() => {
    if (isGone) onClose();
  }, [isGone, onClose]);
}
