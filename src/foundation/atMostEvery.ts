/** Answers true at most once in so many milliseconds, for each key on its own. A clock that is set back holds up nothing. */
export function atMostEvery(ms: number, now: () => number): (key?: string) => boolean {
  const lastAt = new Map<string, number>();
  return (key = '') => {
    if (Math.abs(now() - (lastAt.get(key) ?? Number.NEGATIVE_INFINITY)) < ms) return false;
    lastAt.set(key, now());
    return true;
  };
}
