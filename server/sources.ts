/**
 * Accounts cost nothing, so a limit for each keeps nobody from filling the disk. What stays here is therefore also counted for the
 * address that it came from, a day long.
 */
import type { Did } from '../src/foundation/records';
import type { Chores } from './chores';
import type { Settings } from './settings';

const DAY_MS = 86_400_000;
const MOST_KNOWN = 100_000;

type Deps = { settings: Settings; chores: Chores; freeBytes(): number | undefined; say(line: string): void };

export function createSources({ settings, chores, freeBytes, say }: Deps) {
  const addresses = new Map<Did, string>();
  /** By address. Of those who have not logged in since the start together. */
  const kept = new Map<string, number>();
  const named = new Set<string>();
  chores.every(DAY_MS, () => {
    kept.clear();
    named.clear();
  });

  const sourceOf = (did: Did) => addresses.get(did) ?? '';

  /** If honest people left more each day, the disk would be full within a week. One of them may use all of their room at once. */
  function share(): number {
    const ofOne = settings.blobQuotaBytes + settings.textQuotaBytes;
    const free = freeBytes();
    return free === undefined ? ofOne : Math.max(free / 10, Math.min(free / 2, ofOne));
  }

  return {
    met(did: Did, address: string) {
      addresses.delete(did);
      addresses.set(did, address);
      if (addresses.size > MOST_KNOWN) addresses.delete(addresses.keys().next().value!);
    },
    /** `isTaken`: by people who are there. Few of them leave it here, and the neighbours of somebody with a grudge go on writing. */
    hasRoom(did: Did, bytes: number, isTaken = false): boolean {
      const source = sourceOf(did);
      if ((kept.get(source) ?? 0) + bytes <= share() * (isTaken ? 2 : 1)) return true;
      if (source && !named.has(source))
        say(`${source} has filled its share of the disk: nothing more is kept from there for up to a day`);
      named.add(source);
      return false;
    },
    /** Fewer than none when something of theirs is gone. */
    add(did: Did, bytes: number) {
      const source = sourceOf(did);
      kept.set(source, Math.max(0, (kept.get(source) ?? 0) + bytes));
    },
  };
}
export type Sources = ReturnType<typeof createSources>;
