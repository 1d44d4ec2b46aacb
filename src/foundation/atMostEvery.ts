/**
 * Creates a rate limiter that returns true at most once in `ms` milliseconds for each key. It does not block for longer if the clock is set
 * back.
 */
export function atMostEvery(ms: number, now: () => number): (key?: string) => boolean {
  const lastAt = new Map<string, number>();
  return (key = '') => {
    if (Math.abs(now() - (lastAt.get(key) ?? Number.NEGATIVE_INFINITY)) < ms) return false;
    lastAt.set(key, now());
    return true;
  };
}
