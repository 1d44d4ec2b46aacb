/**
 * Functions that read and check JSON from outside: from other people, links, other tabs, or our own storage. For an invalid value, they
 * return undefined or null. They never throw.
 */

import type { ChainId, Did, FileId, GroupId, Marked, Time } from './records';

/** A JSON object whose fields are not checked yet. */
export type Fields = Readonly<Record<string, unknown>>;

/** Reads a JSON object. Null for anything else, including arrays. */
export const readFields = (value: unknown): Fields | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : null;

export function parseFields(json: string): Fields | null {
  try {
    return readFields(JSON.parse(json));
  } catch {
    return null;
  }
}

/** A text that is only shown to people. It cannot be used as an id: ids are read by other functions, which check them. */
type DisplayText = Marked<string, 'text'>;

/** Reads a text, and cuts it to `limit` UTF-16 units. */
export const readText = (value: unknown, limit = Number.POSITIVE_INFINITY): DisplayText | undefined =>
  typeof value === 'string' ? value.slice(0, limit) : undefined;

/** Reads a text without trimming it. Undefined if it is blank. */
export const readFilledText = (value: unknown, limit?: number): DisplayText | undefined =>
  typeof value === 'string' && value.trim() ? readText(value, limit) : undefined;

/** Reads a text, trims it, and cuts it to `limit` UTF-16 units. Undefined if nothing is left. */
export const readTrimmed = (value: unknown, limit?: number): DisplayText | undefined =>
  typeof value === 'string' ? readText(value.trim(), limit) || undefined : undefined;

/** Reads a name that comes from another person: one line, without the marks that would reverse the text around it. */
export const readLine = (value: unknown, limit: number): DisplayText | undefined =>
  typeof value === 'string'
    ? readTrimmed(
        value
          .slice(0, 4 * limit)
          .replace(/\p{Bidi_Control}/gu, '')
          .replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' '),
        limit,
      )
    : undefined;

/** Reads a finite number, such as a size. JSON's "1e400" becomes infinity and is refused. Times and counts are read by other functions. */
export const readNumber = (value: unknown): Marked<number, 'measure'> | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** Reads an integer, rounding it down. Refuses numbers beyond 2^53, because adding 1 to one of them may not change it. */
export function readWhole(value: unknown): Marked<number, 'count'> | undefined {
  const whole = Math.floor(readNumber(value) ?? Number.NaN);
  return Number.isSafeInteger(whole) ? whole : undefined;
}

/**
 * The latest time that is accepted, in milliseconds since 1970. JavaScript's dates go on for 1,200 more years, so a time that is calculated
 * from it is still a valid date.
 */
export const MAX_VALID_TIMESTAMP_MS = 8.6e15;

/** Reads a time from outside, in milliseconds since 1970. Ids of messages are such times, too. */
export function readTime(value: unknown): Time | undefined {
  const time: number = readWhole(value) ?? -1;
  return time >= 0 && time <= MAX_VALID_TIMESTAMP_MS ? time : undefined;
}

/**
 * Whether all objects have a property of this name, such as "constructor". Such a name cannot be an id, because looking it up in a record
 * would always find something.
 */
const isInheritedName = (name: string) => name.trim() in {} || name.trim().toLowerCase() in {};

/** Reads a DID without checking its form or changing it. */
export function readDid(value: unknown, limit = 200): Did | undefined {
  const did: string | undefined = readFilledText(value, limit);
  return did === undefined || isInheritedName(did) ? undefined : did;
}

/** Reads an id. Returns undefined if it does not have the `form` that our apps give to such ids. */
const readId = (value: unknown, form: RegExp): string | undefined =>
  typeof value === 'string' && form.test(value) ? value : undefined;

/** Reads the DID of a group, in the form in which DIDs are compared. */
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
 * The fields that a newer build of the app has added to one of the user's records. Code that writes the record again has to keep them, or
 * an older tab would erase them. `known` has a property for each field of this build, also for those without a value.
 */
export const newerFields = <T extends object>(record: T, known: object): Partial<T> =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !Object.hasOwn(known, name))) as Partial<T>;

export const readBoolean = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined);

export const readOneOf = <T extends string>(value: unknown, options: readonly T[]): T | undefined =>
  options.find((option) => option === value);

/** Reads the first `limit` entries of an array, and leaves out those that `readItem` refuses. Undefined if the value is no array. */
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

/** Reads a text, number or boolean as text. Refuses arrays and objects, because converting them may throw or never end. */
export const readAsText = (value: unknown): DisplayText | undefined =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : undefined;

/** Changes the type of a record: fields that can be undefined may also be missing. */
export type Sparse<T> = T extends unknown
  ? { [K in keyof T as undefined extends T[K] ? never : K]: T[K] } & {
      [K in keyof T as undefined extends T[K] ? K : never]?: T[K];
    }
  : never;
