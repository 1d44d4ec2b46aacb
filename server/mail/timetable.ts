/**
 * When each of the last million letters was taken, by its fingerprint. In plain numbers: as texts in a map they kept the garbage collector
 * busy, which took longer than anything else that is done for a letter.
 */
import { randomBytes } from 'node:crypto';

/** A power of two. */
const MOST = 2 ** 20;
/** Four letters of a fingerprint are one number. */
const NUMBERS = 3;

const numberAt = (text: string, at: number) =>
  (text.charCodeAt(at) << 24) |
  (text.charCodeAt(at + 1) << 16) |
  (text.charCodeAt(at + 2) << 8) |
  text.charCodeAt(at + 3);

export function createTimetable(most = MOST) {
  const texts = new Int32Array(NUMBERS * most);
  const times = new Float64Array(most);
  /** All are counted from 1. Each drawer names the last one in it, and each one the one that was there before. */
  const drawers = new Uint32Array(most);
  const before = new Uint32Array(most);
  const shift = Math.clz32(most - 1);
  /** Or somebody could choose ids that all come into one drawer. */
  const secret = randomBytes(4).readInt32LE() | 1;
  let last = 0;
  let size = 0;

  const placeOf = (n: number) => n & (most - 1);
  const drawerOf = (first: number, second: number) => Math.imul(first ^ Math.imul(second, secret), secret) >>> shift;

  return {
    get size() {
      return size;
    },
    find(text: string): number | undefined {
      const [first, second, third] = [numberAt(text, 0), numberAt(text, 4), numberAt(text, 8)];
      let n = drawers[drawerOf(first, second)]!;
      // What is older has gone.
      while ((last - n) >>> 0 < size) {
        const place = placeOf(n);
        const at = NUMBERS * place;
        if (texts[at] === first && texts[at + 1] === second && texts[at + 2] === third) return times[place];
        n = before[place]!;
      }
      return undefined;
    },
    /** The first one goes when there are too many. */
    add(text: string, time: number) {
      const [first, second] = [numberAt(text, 0), numberAt(text, 4)];
      const place = placeOf(++last);
      const drawer = drawerOf(first, second);
      const at = NUMBERS * place;
      texts[at] = first;
      texts[at + 1] = second;
      texts[at + 2] = numberAt(text, 8);
      times[place] = time;
      before[place] = drawers[drawer]!;
      drawers[drawer] = last;
      size = Math.min(size + 1, most);
    },
    /** When the first one was taken that is still here. */
    first: () => (size ? times[placeOf(last - size + 1)] : undefined),
    dropFirst() {
      size--;
    },
    dropLast() {
      const place = placeOf(last--);
      const at = NUMBERS * place;
      drawers[drawerOf(texts[at]!, texts[at + 1]!)] = before[place]!;
      size--;
    },
  };
}
