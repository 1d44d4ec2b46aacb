/**
 * Letters at which the app keeps failing, and those that were alone in hand whenever the page stood still: whatever else is there is
 * taken before them. Local storage, since a page that stands still does nothing more.
 */
import {
  type LocalName,
  readLocal,
  readLocalJson,
  removeLocal,
  writeLocal,
  writeLocalJson,
} from '../../device/localStore';
import { readFilledText, readList } from '../../foundation/readers';

const KEY = 'halvex_delivery_dedup_v2:hard' satisfies LocalName;
const IN_HAND = 'halvex_delivery_dedup_v2:in-hand' satisfies LocalName;
/** The newest. Gateways keep no more for long. */
const MOST = 1_000;
const SEVERAL = '*';
/** A page that ended with several in hand does not tell which it was: the next one takes so many by themselves. */
const MOST_AT_ONCE = 100;

const loadIds = (key: LocalName) => readList(readLocalJson(key), MOST, (id) => readFilledText(id)) ?? [];

export function createHardLetters() {
  let hard: Set<string> | undefined;
  const inHand = new Set<string>();
  let noted = '';
  /** So many are still to be taken by themselves. */
  let careful = 0;

  /** Once for each page, before its first letter. */
  function load(): Set<string> {
    if (hard) return hard;
    hard = new Set(loadIds(KEY));
    const last = readLocal(IN_HAND);
    if (!last) return hard;
    removeLocal(IN_HAND);
    careful = MOST_AT_ONCE;
    const suspects = loadIds(`${KEY}:once`);
    if (suspects.includes(last)) add(last);
    else if (last !== SEVERAL) writeLocalJson(`${KEY}:once`, [...suspects, last].slice(-MOST));
    return hard;
  }

  function add(id: string) {
    load().add(id);
    writeLocalJson(KEY, [...load()].slice(-MOST));
  }

  function note() {
    const [first = ''] = inHand;
    const now = inHand.size > 1 ? SEVERAL : first;
    if (now === noted) return;
    noted = now;
    if (now) writeLocal(IN_HAND, now);
    else removeLocal(IN_HAND);
  }

  return {
    has: (id: string): boolean => load().has(id),
    add,
    delete(id: string): boolean {
      if (!load().delete(id)) return false;
      writeLocalJson(KEY, [...load()]);
      return true;
    },

    begin(id: string): void {
      load();
      inHand.add(id);
      note();
    },
    /** The page still runs. */
    end(id: string): void {
      careful = Math.max(0, careful - 1);
      inHand.delete(id);
      note();
    },
    /** Whether each letter has to be taken by itself. */
    areNear: (): boolean => careful > 0,
    /** The page ends as it should, whatever is in hand. */
    leave(): void {
      inHand.clear();
      note();
    },
  };
}
