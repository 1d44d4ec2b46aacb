type Questions<T> = {
  amountOf(part: T): number;
  /** The network for which this part of the memory is counted. */
  sourceOf(part: T): string;
  cut(part: T): void;
};

/**
 * Frees memory by removing parts of it, such as connections or lists, until the others together stay within the limit `most`. `cut` removes
 * a part. Each time, this is the largest part of the network that uses the most memory. It need not be the largest part of all, which may
 * belong to an honest user who is alone in a network. If several parts have the same size, the first one is removed.
 */
export function cutHeaviest<T>(parts: readonly T[], most: number, { amountOf, sourceOf, cut }: Questions<T>) {
  let total = parts.reduce((sum, part) => sum + amountOf(part), 0);
  if (total <= most) return;
  const sources = new Map<string, { sum: number; parts: T[] }>();
  for (const part of parts) {
    const name = sourceOf(part);
    const source = sources.get(name) ?? { sum: 0, parts: [] };
    sources.set(name, source);
    source.sum += amountOf(part);
    source.parts.push(part);
  }
  const all = [...sources.values()];
  for (const source of all) source.parts.sort((a, b) => amountOf(b) - amountOf(a));
  while (total > most) {
    const heaviest = all.reduce((one, other) => (other.sum > one.sum ? other : one));
    const part = heaviest.parts.shift()!;
    heaviest.sum -= amountOf(part);
    total -= amountOf(part);
    cut(part);
  }
}
