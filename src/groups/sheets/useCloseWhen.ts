import { useEffect } from 'react';

/** Closes a sheet when what it shows is gone, such as a deleted notice. Otherwise the next notice would open the sheet again. */
export function useCloseWhen(isGone: boolean, onClose: () => void): void {
  useEffect(() => {
    if (isGone) onClose();
  }, [isGone, onClose]);
}
