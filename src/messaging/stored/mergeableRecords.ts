/**
 * Lists of people as they are stored, with a dated mark for each removed person. Copies of the account are on this device, at the gateway
 * and in files. When two copies are joined, the later record of each person wins, by the gateway's time. Without marks, an older copy would
 * bring back deleted and unblocked people.
 */
export type Mergeable = { updatedAt?: number; isDeleted?: boolean };

export type MergeableRecords<T> = {
  /** Prepares the app's list of records for storing: adds dates, and marks for removed records. `now` is the date of changes. */
  withMarks(stored: readonly T[], list: readonly T[], now: number): T[];
  /**
   * Joins two lists of records, with their marks of removed records. If both lists have the same record, `meet` decides which version
   * counts.
   */
  join(copy: readonly T[], own: readonly T[], meet?: Meet<T>): T[];
};
export type Meet<T> = (copy: T, own: T) => T;

/**
 * The newer of two records: one from a copy, such as a backup, and the one on this device. If they are equally old, the copy's wins.
 * Otherwise two devices would overwrite each other's record again and again.
 */
const later = <T extends Mergeable>(copy: T, own: T): T => ((own.updatedAt ?? 0) > (copy.updatedAt ?? 0) ? own : copy);

export function mergeableRecords<T extends Mergeable>(
  keyOf: (record: T) => string,
  /** For a removed record: returns the few fields of it that are kept. */
  bare: (record: T) => T,
): MergeableRecords<T> {
  const byKey = (records: readonly T[]) => new Map(records.map((record) => [keyOf(record), record]));
  const timeOf = (record: T) => record.updatedAt ?? 0;
  /** The date of a change. It is always later than that of the former change, even if the clock was set back. */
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
