type Sizes<T> = { ownerOf(item: T): string; sizeOf(item: T): number };

/**
 * Limits the total size of what several people have sent. It first removes the oldest items of the person whose items take the most space,
 * so that nobody can push out the items of other people. Returns the same list if it is small enough.
 */
export function trimLargestShares<T>(items: readonly T[], most: number, { ownerOf, sizeOf }: Sizes<T>): readonly T[] {
  const sizes = new Map<string, number>();
  let excess = -most;
  const count = (item: T, sign: 1 | -1) => {
    const size = sign * sizeOf(item);
    sizes.set(ownerOf(item), (sizes.get(ownerOf(item)) ?? 0) + size);
    excess += size;
  };
  for (const item of items) count(item, 1);
  if (excess <= 0) return items;
  const left = [...items];
  while (excess > 0) {
    const [owner] = [...sizes].reduce((largest, one) => (one[1] > largest[1] ? one : largest));
    const oldest = left.findIndex((item) => ownerOf(item) === owner);
    count(left.splice(oldest, 1)[0]!, -1);
  }
  return left;
}
