/** Random choices for tests. They all follow from one seed, so that a failed run can be repeated. */
import type { Bytes } from '../../../foundation/bytes';

export type Chance = {
  below(limit: number): number;
  pick<T>(items: readonly T[]): T;
  /** Returns bytes that look random but follow from the seed, for tests only. */
  bytes(length: number): Bytes;
};

export function createChance(seed: number): Chance {
  let state = seed >>> 0;
  // The Mulberry32 generator: the same seed always gives the same random numbers.
  const draw = () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let x = Math.imul(state ^ (state >>> 15), state | 1);
    x ^= x + Math.imul(x ^ (x >>> 7), x | 61);
    return (x ^ (x >>> 14)) >>> 0;
  };
  const below = (limit: number) => draw() % limit;
  return {
    below,
    pick: (items) => items[below(items.length)]!,
    bytes: (length) => Uint8Array.from({ length }, () => draw() >>> 24),
  };
}

/**
 * The seeds of the random schedules to run. `SEED=123` runs a single one, `SEED=123,456` several, `SCHEDULES=5000` that
 * many new ones, and both together that many from 123 on. Without either, the seeds are always the same, because a new
 * random failure would hold up people who work on something else.
 */
export function seedsToPlay(usual: number): number[] {
  const { SEED, SCHEDULES } = process.env;
  const named = SEED?.split(',').map(Number);
  if (named && !SCHEDULES) return named;
  const first = named?.[0] ?? (SCHEDULES ? Date.now() % 1e9 : 1);
  return Array.from({ length: Number(SCHEDULES ?? usual) }, (_, i) => first + i);
}

export function runSchedules(usual: number, run: (chance: Chance) => void): void {
  for (const seed of seedsToPlay(usual))
    try {
      run(createChance(seed));
    } catch (error) {
      throw new Error(`SEED=${seed}: ${error instanceof Error ? error.stack : error}`);
    }
}

export function changeOneCharacter(envelope: string, chance: Chance): string {
  const at = chance.below(envelope.length);
  const letter = chance.pick(Array.from('ABCxyz0189_-" ').filter((other) => other !== envelope[at]));
  return envelope.slice(0, at) + letter + envelope.slice(at + 1);
}
