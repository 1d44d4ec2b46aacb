/**
 * Creates a rate limiter: a function that returns true at most once in `ms` milliseconds for each key. If the clock is set back, it does
 * not block for longer than that.
 */
export function atMostEvery(ms: number, now: () => number): (key?: string) => boolean {
  const lastAt = new Map<string, number>();
  return (key = '') => {
    if (Math.abs(now() - (lastAt.get(key) ?? Number.NEGATIVE_INFINITY)) < ms) return false;
    lastAt.set(key, now());
    return true;
  };
}
