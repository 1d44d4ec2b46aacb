type Sizes<T> = { ownerOf(item: T): string; sizeOf(item: T): number };

/**
 * What may be kept when people can send as much as they like. Whoever has most gives way, with their oldest: nobody drives out what is of
 * others. The same list when all may stay.
 */
export function withinShare<T>(items: readonly T[], most: number, { ownerOf, sizeOf }: Sizes<T>): readonly T[] {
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
