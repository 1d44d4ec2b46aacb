/**
 * Remembers which letters were accepted for whom, and when, so that a letter that is sent again is recognised. All of it lies in arrays of
 * numbers: as objects it would keep the garbage collector busy.
 *
 * Entries count for the network from which the letter came. A network with too many loses its oldest one for each new one. When there is no
 * room left for all, the network that has the most loses its oldest ones.
 */
import { randomBytes } from 'node:crypto';
import { memoryLimits } from '../memoryLimits';

/** What that network loses at once, of all entries: to find it takes longer than to drop one. */
const GIVES_WAY = 1 / 512;

/** By the numbers of its entries. */
type Network = { first: number; last: number; count: number };

/** Six letters of a fingerprint as one number. */
function numberAt(mark: string, at: number): number {
  let number = 0;
  for (let i = at; i < at + 6; i++) number = (Math.imul(number, 97) + mark.charCodeAt(i)) | 0;
  return number;
}

const { most: MOST_OF_NETWORK, mostOfAll: MOST_OF_ALL } = memoryLimits.acceptedLetters;

export function createAcceptedLetters(most: number = MOST_OF_ALL, mostOfNetwork: number = MOST_OF_NETWORK) {
  // Entries are counted from 1, and 0 stands for none. An array takes memory only where something was written.
  const firstHalves = new Int32Array(most + 1);
  const secondHalves = new Int32Array(most + 1);
  const times = new Float64Array(most + 1);
  /** The next entry from the same network or, for an entry that is free, the next free one. */
  const later = new Int32Array(most + 1);
  /**
   * Entries are found by a hash of their fingerprint, which leads to the newest one. Each names the one before it. A few entries share a
   * hash, because this array takes all its memory soon.
   */
  const newest = new Int32Array(2 ** Math.ceil(Math.log2(most / 4)));
  const before = new Int32Array(most + 1);
  const shift = Math.clz32(newest.length - 1);
  /** Without it, somebody could choose ids that all have the same hash. */
  const secret = randomBytes(4).readInt32LE() | 1;
  const networks = new Map<string | null, Network>();
  let used = 0;
  let free = 0;

  const hashOf = (first: number, second: number) => Math.imul(first ^ Math.imul(second, secret), secret) >>> shift;

  function dropFirst(name: string | null, network: Network) {
    const entry = network.first;
    const hash = hashOf(firstHalves[entry]!, secondHalves[entry]!);
    if (newest[hash] === entry) newest[hash] = before[entry]!;
    else {
      let next = newest[hash]!;
      while (before[next] !== entry) next = before[next]!;
      before[next] = before[entry]!;
    }
    network.first = later[entry]!;
    network.count--;
    if (!network.count) networks.delete(name);
    later[entry] = free;
    free = entry;
  }

  function makeRoom() {
    const [name, network] = [...networks].reduce((a, b) => (b[1].count > a[1].count ? b : a));
    const left = network.count - Math.max(1, most * GIVES_WAY);
    while (network.count && network.count > left) dropFirst(name, network);
  }

  function takeEntry(): number {
    if (!free && used < most) return ++used;
    if (!free) makeRoom();
    const entry = free;
    free = later[entry]!;
    return entry;
  }

  return {
    /** `mark` is the fingerprint of a letter to one reader. */
    find(mark: string): number | undefined {
      const [first, second] = [numberAt(mark, 0), numberAt(mark, 6)];
      for (let entry = newest[hashOf(first, second)]!; entry; entry = before[entry]!)
        if (firstHalves[entry] === first && secondHalves[entry] === second) return times[entry] || undefined;
      return undefined;
    },

    /** `name` is null for letters of unknown networks, which have no limit of their own. Answers with what `undo` takes. */
    add(name: string | null, mark: string, time: number): number {
      const crowded = name === null ? undefined : networks.get(name);
      if (crowded && crowded.count >= mostOfNetwork) dropFirst(name, crowded);
      const entry = takeEntry();
      const [first, second] = [numberAt(mark, 0), numberAt(mark, 6)];
      const hash = hashOf(first, second);
      firstHalves[entry] = first;
      secondHalves[entry] = second;
      times[entry] = time;
      later[entry] = 0;
      before[entry] = newest[hash]!;
      newest[hash] = entry;
      const network = networks.get(name);
      if (network) {
        later[network.last] = entry;
        network.last = entry;
        network.count++;
      } else networks.set(name, { first: entry, last: entry, count: 1 });
      return entry;
    },

    /** The letter was not stored after all. Its entry is free again when its turn comes. */
    undo(entry: number) {
      times[entry] = 0;
    },

    dropUntil(time: number) {
      for (const [name, network] of networks)
        while (network.count && times[network.first]! <= time) dropFirst(name, network);
    },
  };
}
