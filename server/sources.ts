/**
 * Accounts cost nothing, so a limit for each keeps nobody from filling the disk. What stays here is therefore also counted for the
 * address that it came from, a day long.
 */
import type { Did } from '../src/foundation/records';
import { type Network, networksOf, surroundingsOf } from './addresses';
import type { Chores } from './chores';
import { createTally } from './rates';
import type { Settings } from './settings';

const DAY_MS = 86_400_000;
const MOST_KNOWN = 100_000;
/** A school or a club has one address. */
const LARGEST_CROWD = 50;
const COUNT_EVERY_MS = 1_000;
const MOST_TRIES = 10;
/** What is written anew is always a little longer or shorter. */
export const LITTLE_BYTES = 100;

type Deps = {
  settings: Settings;
  chores: Chores;
  sockets(): { isOnline(did: Did): boolean; dids(): Iterable<Did> };
  freeBytes(): number | undefined;
  now(): number;
  say(line: string): void;
};

export function createSources({ settings, chores, sockets, freeBytes, now, say }: Deps) {
  /** Those who are not connected may be forgotten. */
  const addresses = new Map<Did, string>();
  /** What was kept from each address. Those who have not logged in since the start count together. */
  const kept = createTally();
  /** People who are connected, by network, as of the last look. */
  let crowds = new Map<string, number>();
  let countedAt = -Infinity;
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

  function countCrowds() {
    countedAt = now();
    crowds = new Map();
    for (const did of sockets().dids())
      for (const { name } of networksOf(sourceOf(did))) crowds.set(name, (crowds.get(name) ?? 0) + 1);
  }

  /** Who has not been seen for the longest time, unless they are still here. */
  function forgetOne() {
    let tries = 0;
    for (const [did, address] of addresses) {
      addresses.delete(did);
      if (!sockets().isOnline(did)) return;
      addresses.set(did, address);
      if (++tries === MOST_TRIES) return;
    }
  }

  return {
    met(did: Did, address: string) {
      addresses.delete(did);
      addresses.set(did, address);
      if (addresses.size > MOST_KNOWN) forgetOne();
    },
    surroundingsOf: (did: Did) => surroundingsOf(sourceOf(did)),
    /** How much the limit of one person at one address has to grow for a network and those who share it. */
    breadthOf({ name, times }: Network): number {
      if (Math.abs(now() - countedAt) >= COUNT_EVERY_MS) countCrowds();
      return times * Math.min(LARGEST_CROWD, Math.max(1, crowds.get(name) ?? 0));
    },
    /**
     * `isTaken`: by people who are there. Few of them leave it here, and the neighbours of somebody with a grudge go on writing. What grows
     * that is here already has as much.
     */
    hasRoom(did: Did, bytes: number, isTaken = false): boolean {
      const full = kept.over(sourceOf(did), bytes, ({ times }) => share() * times * (isTaken ? 2 : 1));
      if (!full) return true;
      if (full.name && !named.has(full.name))
        say(`${full.name} has filled its share of the disk: nothing more is kept from there for up to a day`);
      named.add(full.name);
      return false;
    },
    /** Fewer than none when something of theirs is gone. What the answer gives back returns to that address, wherever they are by then. */
    add(did: Did, bytes: number): () => void {
      const source = sourceOf(did);
      kept.add(source, bytes);
      return () => kept.add(source, -bytes);
    },
  };
}
export type Sources = ReturnType<typeof createSources>;
