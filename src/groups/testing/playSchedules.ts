import { type Chance, createChance } from '../../crypto/core/testing/chance';

/**
 * `SEED=123` plays one again, `SEED=123,456` several, `SCHEDULES=50` as many new ones, and both together those from there on: all of them,
 * with every seed that failed in the end. With all other tests always the same ones, since a new find would hold up whoever is working on
 * something else. `end` runs after each.
 */
export async function playSchedules(
  play: (chance: Chance, log: string[]) => Promise<void>,
  end: () => void,
  { usual = 2 } = {},
): Promise<void> {
  const { SEED, SCHEDULES } = process.env;
  const given = SEED?.split(',').map(Number);
  const first = given?.[0] ?? (SCHEDULES ? Date.now() % 1e9 : 1);
  const times = Number(SCHEDULES ?? usual);
  const seeds = given && !SCHEDULES ? given : Array.from({ length: times }, (_, i) => first + i);
  const failures: { seed: number; what: string; details: string }[] = [];
  for (const seed of seeds) {
    const log: string[] = [];
    await play(createChance(seed), log).catch((error) => {
      const details = `${log.join(' · ')}\n${error instanceof Error ? error.stack : error}`;
      failures.push({ seed, what: String(error?.message ?? error).split('\n')[0]!, details });
    });
    end();
  }
  const [shown] = failures;
  if (!shown) return;
  const list = failures.map(({ seed, what }) => `SEED=${seed}: ${what}`).join('\n');
  throw new Error(
    `${failures.length} of ${seeds.length} from ${first} on failed\n${list}\n\nSEED=${shown.seed}: ${shown.details}`,
  );
}
