/** Works through a list without starting everything together. Resolves when all are done; `work` handles its own failures. */
export async function fewAtOnce<T>(
  most: number,
  items: readonly T[],
  work: (item: T) => Promise<unknown>,
): Promise<void> {
  const waiting = items.values();
  const goOn = async () => {
    for (const item of waiting) await work(item);
  };
  await Promise.all(Array.from({ length: most }, goOn));
}
