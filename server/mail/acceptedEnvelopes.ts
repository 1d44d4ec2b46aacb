/**
 * Remembers which envelopes were accepted for whom, and when, so that the gateway recognises an envelope that is sent again. All entries
 * are in arrays of numbers, because millions of objects would keep the garbage collector busy.
 *
 * Entries count for the network from which the envelope came. A network that has reached its limit loses its oldest entry for each new one.
 * When all entries are in use, the network with the most entries loses its oldest ones.
 */
import { randomBytes } from 'node:crypto';
import { memoryLimits } from '../memoryLimits';

/**
 * When the list of accepted envelopes is full, the network with the most entries loses this share of all entries at once, because finding
 * this network takes longer than deleting an entry.
 */
const SHARE_OF_ENTRIES_DELETED_WHEN_FULL = 1 / 512;

/** The entries of one network: the first and the last one, and how many there are. */
type Network = { first: number; last: number; count: number };

/** Turns six characters of a fingerprint into one number. */
function numberAt(mark: string, at: number): number {
  let number = 0;
  for (let i = at; i < at + 6; i++) number = (Math.imul(number, 97) + mark.charCodeAt(i)) | 0;
  return number;
}

const { most: MAX_ENTRIES_OF_NETWORK, mostOfAll: MAX_ENTRIES } = memoryLimits.acceptedLetters;

export function createAcceptedEnvelopes(most: number = MAX_ENTRIES, mostOfNetwork: number = MAX_ENTRIES_OF_NETWORK) {
  // Entries are numbered from 1, and 0 means none. An array takes memory only where something was written.
  const firstHalves = new Int32Array(most + 1);
  const secondHalves = new Int32Array(most + 1);
  const times = new Float64Array(most + 1);
  /** For each entry, the next one of the same network. For a free entry, the next free one. */
  const later = new Int32Array(most + 1);
  /**
   * Entries are found by a hash of their fingerprint. For each hash, this array contains the newest entry, and `before` contains the one
   * before each entry. This array is shorter than the others, because soon all of its memory is in use. So a few entries share each hash.
   */
  const newest = new Int32Array(2 ** Math.ceil(Math.log2(most / 4)));
  const before = new Int32Array(most + 1);
  const shift = Math.clz32(newest.length - 1);
  /** A random number that makes the hashes unpredictable. Otherwise a sender could choose ids that all have the same hash. */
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
    const left = network.count - Math.max(1, most * SHARE_OF_ENTRIES_DELETED_WHEN_FULL);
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
    /** Returns when the envelope was accepted. `mark` is the fingerprint of an envelope for one reader. */
    find(mark: string): number | undefined {
      const [first, second] = [numberAt(mark, 0), numberAt(mark, 6)];
      for (let entry = newest[hashOf(first, second)]!; entry; entry = before[entry]!)
        if (firstHalves[entry] === first && secondHalves[entry] === second) return times[entry] || undefined;
      return undefined;
    },

    /** `name` is the network, or null if it is unknown: then only the limit for all networks holds. Returns the entry for `undo`. */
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

    /** Forgets an envelope that was not stored after all. Its entry is reused later. */
    undo(entry: number) {
      times[entry] = 0;
    },

    dropUntil(time: number) {
      for (const [name, network] of networks)
        while (network.count && times[network.first]! <= time) dropFirst(name, network);
    },
  };
}
