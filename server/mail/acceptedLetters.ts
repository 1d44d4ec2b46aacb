/**
 * Remembers in memory which letters were accepted, for whom and when, so that a letter that is sent again is recognised. A busy group of 200
 * makes eight million deliveries a day, so each letter is stored once, with four bytes for each reader. All of it lies in one array of plain
 * numbers: as objects it would keep the garbage collector busy.
 *
 * Letters count for the network that they came from. A network that has too many loses its own oldest ones.
 */
import { randomBytes } from 'node:crypto';
import { memoryLimits } from '../memoryLimits';

/**
 * A slot has eight numbers: two of the letter's fingerprint, two for its time, three that name other slots, and a reader. Further readers have
 * slots of their own, with seven in each. No slot has the number 0.
 */
const SLOT = 8;
/** The next letter whose fingerprint leads to the same entry of `heads`. */
const CHAIN = 4;
/** The next letter from the same network. */
const LATER = 5;
/** The slot with further readers or, in a free slot, the next free one. */
const MORE = 6;
const READER = 7;
/** Where the readers stand in a slot that has nothing else. */
const FURTHER = [0, 1, 2, 3, 4, 5, 7];
const FIRST_SLOTS = 2 ** 12;
/** What the network with the most letters loses when there is no room left, of all slots. */
const GIVES_WAY = 1 / 32;

/** Where letters stand that came before the gateway started: nobody knows their networks any more, so they have no limit of their own. */
export const EARLIER = 'earlier';

type Letters = { first: number; last: number; slots: number };

/** Six letters of a fingerprint as one number, which is never 0. */
function numberAt(text: string, at: number): number {
  let number = 0;
  for (let i = at; i < at + 6; i++) number = (Math.imul(number, 97) + text.charCodeAt(i)) | 0;
  return number || 1;
}

/** `mostOfNetwork` and `most` are counted in slots. */
export function createAcceptedLetters(
  mostOfNetwork: number = memoryLimits.acceptedLetters.most,
  most: number = memoryLimits.acceptedLetters.mostOfAll,
) {
  let capacity = Math.min(FIRST_SLOTS, most);
  let slots = new Int32Array(SLOT * capacity);
  let times = new Float64Array(slots.buffer);
  let heads = new Int32Array(capacity);
  /** The first slot that was given back, and the first that was never used. */
  let free = 0;
  let unused = 1;
  const networks = new Map<string, Letters>();
  /** Without it, somebody could choose ids that all lead to the same entry of `heads`. */
  const secret = randomBytes(4).readInt32LE() | 1;

  const headOf = (first: number, second: number) =>
    Math.imul(first ^ Math.imul(second, secret), secret) >>> Math.clz32(capacity - 1);
  const headOfSlot = (slot: number) => headOf(slots[SLOT * slot]!, slots[SLOT * slot + 1]!);
  const timeOf = (slot: number) => times[(SLOT * slot) / 2 + 1]!;

  function link(slot: number) {
    const head = headOfSlot(slot);
    slots[SLOT * slot + CHAIN] = heads[head]!;
    heads[head] = slot;
  }

  function grow() {
    capacity *= 2;
    const before = slots;
    slots = new Int32Array(SLOT * capacity);
    slots.set(before);
    times = new Float64Array(slots.buffer);
    heads = new Int32Array(capacity);
    for (const { first } of networks.values())
      for (let slot = first; slot; slot = slots[SLOT * slot + LATER]!) link(slot);
  }

  function takeSlot(owner: Letters): number {
    if (!free && unused === capacity) {
      if (capacity < most) grow();
      else dropFromHeaviest();
    }
    owner.slots++;
    if (!free) return unused++;
    const slot = free;
    free = slots[SLOT * slot + MORE]!;
    slots.fill(0, SLOT * slot, SLOT * (slot + 1));
    return slot;
  }

  function dropFromHeaviest() {
    const [name] = [...networks].reduce((a, b) => (b[1].slots > a[1].slots ? b : a));
    const end = networks.get(name)!.slots - Math.max(1, most * GIVES_WAY);
    while ((networks.get(name)?.slots ?? 0) > end && dropFirst(name));
  }

  /** False when the network has no letter left. */
  function dropFirst(name: string): boolean {
    const network = networks.get(name);
    if (!network?.first) return false;
    const slot = network.first;
    network.first = slots[SLOT * slot + LATER]!;
    let at = heads[headOfSlot(slot)]!;
    if (at === slot) heads[headOfSlot(slot)] = slots[SLOT * slot + CHAIN]!;
    else {
      while (slots[SLOT * at + CHAIN] !== slot) at = slots[SLOT * at + CHAIN]!;
      slots[SLOT * at + CHAIN] = slots[SLOT * slot + CHAIN]!;
    }
    for (let one = slot; one; ) {
      const next = slots[SLOT * one + MORE]!;
      slots[SLOT * one + MORE] = free;
      free = one;
      network.slots--;
      one = next;
    }
    if (!network.first) networks.delete(name);
    return true;
  }

  function hasReader(slot: number, reader: number): boolean {
    if (slots[SLOT * slot + READER] === reader) return true;
    for (let one = slots[SLOT * slot + MORE]!; one; one = slots[SLOT * one + MORE]!)
      for (const place of FURTHER) if (slots[SLOT * one + place] === reader) return true;
    return false;
  }

  return {
    /** When this reader's copy was accepted. `letter` and `reader` are fingerprints; the second depends on the letter, too. */
    find(letter: string, reader: string): number | undefined {
      const [first, second] = [numberAt(letter, 0), numberAt(letter, 6)];
      for (let slot = heads[headOf(first, second)]!; slot; slot = slots[SLOT * slot + CHAIN]!)
        if (slots[SLOT * slot] === first && slots[SLOT * slot + 1] === second && hasReader(slot, numberAt(reader, 0)))
          return timeOf(slot) || undefined;
      return undefined;
    },

    /** Answers with what `undo` takes. */
    add(network: string, letter: string, readers: readonly string[], time: number): number {
      const owner = networks.get(network) ?? { first: 0, last: 0, slots: 0 };
      const slot = takeSlot(owner);
      slots[SLOT * slot] = numberAt(letter, 0);
      slots[SLOT * slot + 1] = numberAt(letter, 6);
      times[(SLOT * slot) / 2 + 1] = time;
      slots[SLOT * slot + READER] = numberAt(readers[0]!, 0);
      for (let i = 1; i < readers.length; i += FURTHER.length) {
        const more = takeSlot(owner);
        FURTHER.forEach((place, k) => {
          if (i + k < readers.length) slots[SLOT * more + place] = numberAt(readers[i + k]!, 0);
        });
        slots[SLOT * more + MORE] = slots[SLOT * slot + MORE]!;
        slots[SLOT * slot + MORE] = more;
      }
      link(slot);
      if (owner.first) slots[SLOT * owner.last + LATER] = slot;
      else owner.first = slot;
      owner.last = slot;
      networks.set(network, owner);
      while (network !== EARLIER && owner.slots > mostOfNetwork && owner.first !== slot) dropFirst(network);
      return slot;
    },

    /** The letter was not stored after all. Its slot is free again when its turn comes. */
    undo(slot: number) {
      times[(SLOT * slot) / 2 + 1] = 0;
    },

    dropUntil(time: number) {
      for (const [name, network] of networks)
        while (network.first && timeOf(network.first) <= time) if (!dropFirst(name)) break;
    },
  };
}
