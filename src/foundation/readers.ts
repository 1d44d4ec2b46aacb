/**
 * Readers for the fields of JSON that came from elsewhere: a peer, a link, another tab, our own storage. Each answers
 * undefined for a value that is not what it should be; none throws.
 */

import type { ChainId, Did, FileId, GroupId, Marked, Time } from './records';

/** A JSON object whose fields are not checked yet. */
export type Fields = Readonly<Record<string, unknown>>;

/** Null for anything but a JSON object; a list is none. */
export const readFields = (value: unknown): Fields | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : null;

export function parseFields(json: string): Fields | null {
  try {
    return readFields(JSON.parse(json));
  } catch {
    return null;
  }
}

/** For whoever reads it, and for no other use: an id that something is looked up by has a reader of its own. */
type Words = Marked<string, 'text'>;

/** Cut to `limit` UTF-16 units. */
export const readText = (value: unknown, limit = Number.POSITIVE_INFINITY): Words | undefined =>
  typeof value === 'string' ? value.slice(0, limit) : undefined;

/** A text that says something, as it stands. */
export const readFilledText = (value: unknown, limit?: number): Words | undefined =>
  typeof value === 'string' && value.trim() ? readText(value, limit) : undefined;

/** Trimmed, then cut; undefined when nothing is left. */
export const readTrimmed = (value: unknown, limit?: number): Words | undefined =>
  typeof value === 'string' ? readText(value.trim(), limit) || undefined : undefined;

/** A name that somebody else gave: one line, without the marks that would turn the letters around it. */
export const readLine = (value: unknown, limit: number): Words | undefined =>
  typeof value === 'string'
    ? readTrimmed(
        value
          .slice(0, 4 * limit)
          .replace(/\p{Bidi_Control}/gu, '')
          .replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' '),
        limit,
      )
    : undefined;

/** A measure, as JSON has them: "1e400" reads as infinity and is refused. Times and counts have readers of their own. */
export const readNumber = (value: unknown): Marked<number, 'measure'> | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** Rounded down. From where on numbers have gaps nobody counts: whoever adds one would stay there for ever. */
export function readWhole(value: unknown): Marked<number, 'count'> | undefined {
  const whole = Math.floor(readNumber(value) ?? Number.NaN);
  return Number.isSafeInteger(whole) ? whole : undefined;
}

/** In milliseconds. There are dates for 1,200 years more, so that whatever is reckoned from a time is one, too. */
export const LAST_DATE = 8.6e15;

/** Any time from outside, and so the id of any message: whole milliseconds since the epoch. */
export function readTime(value: unknown): Time | undefined {
  const time: number = readWhole(value) ?? -1;
  return time >= 0 && time <= LAST_DATE ? time : undefined;
}

/** Every object has something under these names, so whoever looked them up in a record would find it. */
const isEverywhere = (name: string) => name.trim() in {} || name.trim().toLowerCase() in {};

/** As it stands: who it is, others find out. */
export function readDid(value: unknown, limit = 200): Did | undefined {
  const did: string | undefined = readFilledText(value, limit);
  return did === undefined || isEverywhere(did) ? undefined : did;
}

/** Ids of forms that our apps never made are nobody's. */
const readId = (value: unknown, form: RegExp): string | undefined =>
  typeof value === 'string' && form.test(value) ? value : undefined;

/** As identifiers are compared. */
export const readGroupId = (value: unknown): GroupId | undefined =>
  readId(value, /^\s*(did:quor:|did:)?group:[\w.-]{1,128}\s*$/i)
    ?.trim()
    .toLowerCase();
export const readFileId = (value: unknown): FileId | undefined => readId(value, /^hv_p2p_\d{1,16}_[0-9a-f]{16}$/);
export const readChainId = (value: unknown): ChainId | undefined => readId(value, /^[\w-]{22}$/);

export const numberInRange = (value: unknown, min: number, max: number): number | null => {
  const number = readNumber(value);
  return number !== undefined && number >= min && number <= max ? number : null;
};

/**
 * The fields that a newer build has added to one of the user's records. Code that writes such a record again has to keep them, or an older
 * tab would erase them. `known` has a property for each field of this build, also for those without a value.
 */
export const newerFields = <T extends object>(record: T, known: object): Partial<T> =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !Object.hasOwn(known, name))) as Partial<T>;

export const readBoolean = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined);

export const readOneOf = <T extends string>(value: unknown, options: readonly T[]): T | undefined =>
  options.find((option) => option === value);

/** What `readItem` accepts of the first `limit` entries, in order; undefined when it is no list. */
export function readList<T>(
  value: unknown,
  limit: number,
  readItem: (entry: unknown) => T | null | undefined,
): T[] | undefined {
  if (!Array.isArray(value)) return undefined;
  return value
    .slice(0, limit)
    .map((entry) => readItem(entry))
    .filter((item) => item !== null && item !== undefined) as T[];
}

/** A text, number or boolean as text. Lists and objects are refused: their own conversion may throw or never end. */
export const readAsText = (value: unknown): Words | undefined =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : undefined;

/** The type of a record whose unknown fields a reader leaves undefined: such fields may also be absent. */
export type Sparse<T> = T extends unknown
  ? { [K in keyof T as undefined extends T[K] ? never : K]: T[K] } & {
      [K in keyof T as undefined extends T[K] ? K : never]?: T[K];
    }
  : never;
