/**
 * Runs `work` for each item of a list, for a limited number of items at the same time. Resolves when all are done. `work` has to handle its
 * own errors.
 */
export async function forEachInParallel<T>(
  maxParallel: number,
  items: readonly T[],
  work: (item: T) => Promise<unknown>,
): Promise<void> {
  const waiting = items.values();
  const goOn = async () => {
    for (const item of waiting) await work(item);
  };
  await Promise.all(Array.from({ length: maxParallel }, goOn));
}
