import { type Chance, createChance, seedsToPlay } from '../../crypto/core/testing/chance';

/** Runs random simulations, and reports in the end which random seeds have failed. `end` is called after each simulation. */
export async function playSchedules(
  play: (chance: Chance, log: string[]) => Promise<void>,
  end: () => void,
  { usual = 2 } = {},
): Promise<void> {
  const seeds = seedsToPlay(usual);
  const failures: { seed: number; what: string; details: string }[] = [];
  for (const seed of seeds) {
    const log: string[] = [];
    await play(createChance(seed), log).catch((error) => {
      // The error's message shows the compared values only in part, so print them in full.
      const { actual, expected } = error ?? {};
      const difference = actual === undefined ? '' : `\n${JSON.stringify({ actual, expected })}`;
      const details = `${log.join(' · ')}\n${error instanceof Error ? error.stack : error}${difference}`;
      failures.push({ seed, what: String(error?.message ?? error).split('\n')[0]!, details });
    });
    end();
  }
  const [shown] = failures;
  if (!shown) return;
  const list = failures.map(({ seed, what }) => `SEED=${seed}: ${what}`).join('\n');
  throw new Error(
    `${failures.length} of ${seeds.length} from ${seeds[0]} on failed\n${list}\n\nSEED=${shown.seed}: ${shown.details}`,
  );
}
