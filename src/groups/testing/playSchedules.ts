import { type Chance, createChance } from '../../crypto/core/testing/chance';

/**
 * `SEED=123` plays one again, `SCHEDULES=50` as many new ones. With all other tests always the same two, unless `first` says otherwise,
 * since a new find would hold up whoever is working on something else. `end` runs after each.
 */
export async function playSchedules(
  play: (chance: Chance, log: string[]) => Promise<void>,
  end: () => void,
  { usual = 2, first: usualFirst = 1 } = {},
): Promise<void> {
  const { SEED, SCHEDULES } = process.env;
  const first = Number(SEED ?? (SCHEDULES ? Date.now() % 1e9 : usualFirst));
  const times = Number(SCHEDULES ?? (SEED ? 1 : usual));
  for (let seed = first; seed < first + times; seed++) {
    const log: string[] = [];
    await play(createChance(seed), log).catch((error) => {
      throw new Error(`SEED=${seed}: ${log.join(' · ')}\n${error instanceof Error ? error.stack : error}`);
    });
    end();
  }
}
