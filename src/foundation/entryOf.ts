/**
 * What a record has under a name that came from elsewhere. Every object also knows "constructor", "toString" and their like: only its own
 * entries count.
 */
export const entryOf = <T extends object>(record: T, name: unknown): T[keyof T] | undefined =>
  typeof name === 'string' && Object.hasOwn(record, name) ? record[name as keyof T] : undefined;
