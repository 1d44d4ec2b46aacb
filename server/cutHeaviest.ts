type Questions<T> = {
  amountOf(part: T): number;
  /** Where it comes from: what one network holds counts together. */
  sourceOf(part: T): string;
  cut(part: T): void;
};

/**
 * When all together hold more than they may, whoever holds the most has to give way: not the largest part of all, which may be the one
 * thing that somebody honest has, but the largest of the network with the most. Of parts that are alike the first one goes.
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
