/**
 * Logs when a person or an address was refused because of a limit, so that the host can raise the limit. Each person or address is logged
 * once a day for each setting.
 */
import { createQuota } from './rates';

const DAY_MS = 86_400_000;
/**
 * How many log lines a day may say that somebody was refused because of a limit. Accounts cost nothing, so an attacker could otherwise fill
 * the log.
 */
const MAX_LOGGED_LIMIT_VIOLATIONS_PER_DAY = 500;

export type Refusals = ReturnType<typeof createRefusals>;

export function createRefusals({ now, say }: { now(): number; say(line: string): void }) {
  const told = createQuota(1, DAY_MS, now);
  const lines = createQuota(MAX_LOGGED_LIMIT_VIOLATIONS_PER_DAY, DAY_MS, now);
  /** `source` is the person or address that was refused. `setting` is the name of the setting by which the host can raise the limit. */
  return (source: string, why: string, setting: string): void => {
    if (told.take(`${source} ${setting}`) && lines.take('')) say(`${source} ${why} (${setting})`);
  };
}
