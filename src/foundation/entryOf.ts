/**
 * Looks up a name from outside in a record. Finds only the record's own entries, because every object also inherits some, such as
 * "constructor".
 */
export const entryOf = <T extends object>(record: T, name: unknown): T[keyof T] | undefined =>
  typeof name === 'string' && Object.hasOwn(record, name) ? record[name as keyof T] : undefined;
