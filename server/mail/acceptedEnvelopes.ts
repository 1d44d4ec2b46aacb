/**
 * Remembers which envelopes the gateway has accepted, and when, so that it recognises an envelope that an app sends again. There is one
 * entry for each recipient of an envelope. Entries count for the IP network from which the envelope came. A network that has reached its
 * limit loses its oldest entry for each new one. When the whole list is full, the network with the most entries loses its oldest ones. The
 * list consists of arrays of numbers, because millions of objects would keep the garbage collector busy.
 */
import { randomBytes } from 'node:crypto';
import { memoryLimits } from '../memoryLimits';

/**
 * When the list of accepted envelopes is full, this share of its entries is deleted together, from the network with the most entries.
 * Deleting only one each time would be slower, because the gateway first has to find that network.
 */
const SHARE_OF_FULL_ACCEPTED_ENVELOPES_LIST_DELETED_FROM_LARGEST_NETWORK = 1 / 512;

/** The accepted envelopes of one IP network: the numbers of the oldest and the newest one, and how many there are. */
type Network = { first: number; last: number; count: number };

/** Turns six characters of a fingerprint into one number. A whole fingerprint is stored as two of these numbers. */
function numberAt(mark: string, at: number): number {
  let number = 0;
  for (let i = at; i < at + 6; i++) number = (Math.imul(number, 97) + mark.charCodeAt(i)) | 0;
  return number;
}

const { most: MAX_ENTRIES_OF_NETWORK, mostOfAll: MAX_ENTRIES } = memoryLimits.acceptedLetters;

export function createAcceptedEnvelopes(most: number = MAX_ENTRIES, mostOfNetwork: number = MAX_ENTRIES_OF_NETWORK) {
  // The accepted envelopes are numbered from 1, and each array below has a place for each number. 0 means that there is no envelope. The
  // unused part of an array takes no memory.
  const firstHalves = new Int32Array(most + 1);
  const secondHalves = new Int32Array(most + 1);
  const times = new Float64Array(most + 1);
  /**
   * For each accepted envelope, the number of the next one from the same IP network. For an unused place, the number of the next unused
   * one.
   */
  const later = new Int32Array(most + 1);
  /**
   * A hash table that finds an accepted envelope by its fingerprint: for each hash, the number of the newest envelope with that hash. From
   * there, `before` leads to the older ones with the same hash. The table has only a quarter as many places as there are envelopes, to save
   * memory, so a few of them share each hash.
   */
  const newest = new Int32Array(2 ** Math.ceil(Math.log2(most / 4)));
  const before = new Int32Array(most + 1);
  const shift = Math.clz32(newest.length - 1);
  /**
   * A random number that is a part of each hash. Without it, a sender could choose ids for envelopes that all have the same hash, and
   * finding one of these envelopes would become slow.
   */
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
    const left = network.count - Math.max(1, most * SHARE_OF_FULL_ACCEPTED_ENVELOPES_LIST_DELETED_FROM_LARGEST_NETWORK);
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
    /** Returns when an envelope was accepted, or undefined if it is new. `mark` is the fingerprint of the envelope and one recipient. */
    find(mark: string): number | undefined {
      const [first, second] = [numberAt(mark, 0), numberAt(mark, 6)];
      for (let entry = newest[hashOf(first, second)]!; entry; entry = before[entry]!)
        if (firstHalves[entry] === first && secondHalves[entry] === second) return times[entry] || undefined;
      return undefined;
    },

    /**
     * Adds an envelope that was accepted from the IP network `name`. If the network is unknown, `name` is null, and only the limit for the
     * whole list applies. Returns the number of the entry, for `undo`.
     */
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

    /** Forgets an envelope that could not be stored after all. Its entry stays in the list without a time, and is not found any more. */
    undo(entry: number) {
      times[entry] = 0;
    },

    dropUntil(time: number) {
      for (const [name, network] of networks)
        while (network.count && times[network.first]! <= time) dropFirst(name, network);
    },
  };
}
