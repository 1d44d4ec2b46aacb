/** Whoever is refused for want of room sees it, and their host reads why: once a day for each of them and each setting. */
import { createQuota } from './rates';

const DAY_MS = 86_400_000;
/** Accounts cost nothing, and a flood of them must not fill the log. */
const MOST_A_DAY = 500;

export type Refusals = ReturnType<typeof createRefusals>;

export function createRefusals({ now, say }: { now(): number; say(line: string): void }) {
  const told = createQuota(1, DAY_MS, now);
  const lines = createQuota(MOST_A_DAY, DAY_MS, now);
  /** `setting` is what the host can change about it. */
  return (source: string, why: string, setting: string): void => {
    if (told.take(`${source} ${setting}`) && lines.take('')) say(`${source} ${why} (${setting})`);
  };
}
