/**
 * Looks up a key in a record if the key comes from outside, for example from another person. Finds only the record's own entries, because
 * every object also inherits some, such as "constructor".
 */
export const entryOf = <T extends object>(record: T, name: unknown): T[keyof T] | undefined =>
  typeof name === 'string' && Object.hasOwn(record, name) ? record[name as keyof T] : undefined;
