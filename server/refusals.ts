/** Logs why somebody was refused because of a limit, so that the host can change it: once a day for each person or address, and setting. */
import { createQuota } from './rates';

const DAY_MS = 86_400_000;
/** At most 500 refusals are logged each day. Accounts cost nothing, and a flood of refusals must not fill the log. */
const MAX_LOGGED_REFUSALS_PER_DAY = 500;

export type Refusals = ReturnType<typeof createRefusals>;

export function createRefusals({ now, say }: { now(): number; say(line: string): void }) {
  const told = createQuota(1, DAY_MS, now);
  const lines = createQuota(MAX_LOGGED_REFUSALS_PER_DAY, DAY_MS, now);
  /** `setting` names the setting by which the host can raise the limit. */
  return (source: string, why: string, setting: string): void => {
    if (told.take(`${source} ${setting}`) && lines.take('')) say(`${source} ${why} (${setting})`);
  };
}
