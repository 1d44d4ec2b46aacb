/**
 * Lists of people as they are stored. Whoever leaves one stays in it as a mark, with the time. Copies of the account lie in the
 * vault, at the gateway and in files, and of two records of one person the later one holds, by the gateway's time: without its
 * mark an older copy would bring back whom the user has deleted, and block whom they have forgiven.
 */
export type Lasting = { updatedAt?: number; isDeleted?: boolean };

export type LastingRecords<T> = {
  /** What to store for a list that the app holds without its marks. Whoever is new there counts from now on. */
  withMarks(stored: readonly T[], list: readonly T[], now: number): T[];
  /** Both with their marks. `meet` makes one record out of two. */
  join(copy: readonly T[], own: readonly T[], meet?: Meet<T>): T[];
};
export type Meet<T> = (copy: T, own: T) => T;

/** Of two that are equally old the copy's holds, on every device: each would write its own over the other's, for ever. */
const later = <T extends Lasting>(copy: T, own: T): T => ((own.updatedAt ?? 0) > (copy.updatedAt ?? 0) ? own : copy);

export function lastingRecords<T extends Lasting>(
  keyOf: (record: T) => string,
  /** What a mark keeps of the record. */
  bare: (record: T) => T,
): LastingRecords<T> {
  const byKey = (records: readonly T[]) => new Map(records.map((record) => [keyOf(record), record]));
  const timeOf = (record: T) => record.updatedAt ?? 0;
  /** What is done now is later than what was known, even where the clock was set back. */
  const after = (old: T | undefined, now: number) => Math.max(now, old ? timeOf(old) + 1 : 0);

  return {
    withMarks(stored, list, now) {
      const known = byKey(stored);
      const next = list.map((record) => {
        const old = known.get(keyOf(record));
        known.delete(keyOf(record));
        const since = old && !old.isDeleted ? timeOf(old) : after(old, now);
        return timeOf(record) >= since ? record : { ...record, updatedAt: since };
      });
      const gone = [...known.values()].map((old) =>
        old.isDeleted ? old : { ...bare(old), isDeleted: true, updatedAt: after(old, now) },
      );
      return [...next, ...gone];
    },

    join(copy, own, meet = later) {
      const joined = byKey(own);
      for (const other of copy) {
        const mine = joined.get(keyOf(other));
        joined.set(keyOf(other), mine ? meet(other, mine) : other);
      }
      return [...joined.values()];
    },
  };
}
