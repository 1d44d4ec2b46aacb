/**
 * Readers for the fields of JSON that came from elsewhere: a peer, a link, another tab, our own older versions. Each answers
 * undefined for a value that is not what it should be; none throws.
 */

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

/** Cut to `limit` UTF-16 units. */
export const readText = (value: unknown, limit = Number.POSITIVE_INFINITY): string | undefined =>
  typeof value === 'string' ? value.slice(0, limit) : undefined;

/** A text that says something, as it stands. */
export const readFilledText = (value: unknown, limit?: number): string | undefined =>
  typeof value === 'string' && value.trim() ? readText(value, limit) : undefined;

/** Trimmed, then cut; undefined when nothing is left. */
export const readTrimmed = (value: unknown, limit?: number): string | undefined =>
  typeof value === 'string' ? readText(value.trim(), limit) || undefined : undefined;

/** A name that somebody else gave: one line, without the marks that would turn the letters around it. */
export const readLine = (value: unknown, limit: number): string | undefined =>
  typeof value === 'string'
    ? readTrimmed(
        value
          .slice(0, 4 * limit)
          .replace(/\p{Bidi_Control}/gu, '')
          .replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' '),
        limit,
      )
    : undefined;

/** A number as JSON has them: "1e400" reads as infinity and is refused. */
export const readNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** In milliseconds: no date is later. */
export const LAST_DATE = 8.64e15;

/** Rounded down. */
export function readWhole(value: unknown): number | undefined {
  const number = readNumber(value);
  return number === undefined ? undefined : Math.floor(number);
}

export const numberInRange = (value: unknown, min: number, max: number): number | null => {
  const number = readNumber(value);
  return number !== undefined && number >= min && number <= max ? number : null;
};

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
export const readAsText = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : undefined;

/** The type of a record whose unknown fields a reader leaves undefined: such fields may also be absent. */
export type Sparse<T> = T extends unknown
  ? { [K in keyof T as undefined extends T[K] ? never : K]: T[K] } & {
      [K in keyof T as undefined extends T[K] ? K : never]?: T[K];
    }
  : never;
