import { useEffect, useState } from 'react';

/** A React state that returns to null by itself after `ms`, for example to show "Copied" on a button for a moment. */
export function useBriefly<T>(ms: number): [now: T | null, show: (value: T | null) => void] {
  const [value, show] = useState<T | null>(null);
  useEffect(() => {
    if (value === null) return;
    const timer = setTimeout(() => show(null), ms);
    return () => clearTimeout(timer);
  }, [value, ms]);
  return [value, show];
}
