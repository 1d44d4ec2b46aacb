/**
 * A short list of people in local storage, with marks for removed ones. Each tab writes only its own changes, because another tab may
 * change the list at the same moment.
 */
import { editLocalJson } from '../../device/editLocalJson';
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { sharedNow } from '../../foundation/clock';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { type Meet, type Mergeable, mergeableRecords } from './mergeableRecords';

type Options<T> = {
  key: LocalKey;
  /** Reads the records from local storage, where they may be invalid. Returns each record only once. */
  read(value: unknown): readonly T[];
  keyOf(record: T): string;
  bare(record: T): T;
  /** Decides which record of a person counts if two lists have different ones. By default, this is the later one. */
  meet?: Meet<T>;
  /**
   * The list stores at most this many records, and at most as many marks of removed records. Records with `isOwn` are counted apart. The
   * newest ones are kept.
   */
  most?: number;
  /**
   * True for records that the user has created, such as a friend request to somebody. They have a limit of their own, so that records from
   * others cannot displace them.
   */
  isOwn?(record: T): boolean;
};

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

export function mergeableList<T extends Mergeable>({
  key,
  read,
  keyOf,
  bare,
  meet,
  most = Number.POSITIVE_INFINITY,
  isOwn = () => false,
}: Options<T>) {
  const { withMarks, join } = mergeableRecords(keyOf, bare);
  const joined = (copy: readonly T[], own: readonly T[]) => join(copy, own, meet);
  const loadAll = () => read(readLocalJson(key));
  const newest = (all: readonly T[]) => {
    const shareOf = (one: T) => `${Boolean(one.isDeleted)} ${isOwn(one)}`;
    const shares = new Set(all.map(shareOf));
    const kept = new Set([...shares].flatMap((share) => all.filter((one) => shareOf(one) === share).slice(-most)));
    return all.filter((one) => kept.has(one));
  };
  const withoutMarks = (all: readonly T[]) => all.filter((record) => !record.isDeleted);
  const load = (): readonly T[] => withoutMarks(loadAll());
  const byKey = (records: readonly T[]) => new Map(records.map((record) => [keyOf(record), record]));

  return {
    read,
    join: joined,
    loadAll,
    load,

    /** Stores how the list of records has changed from `before` to `list`. Returns false if the device has no space for it. */
    save(list: readonly T[], before: readonly T[] = load()): boolean {
      if (isSame(list, load())) return true;
      const [old, own] = [byKey(before), byKey(list)];
      const changed = [...new Set([...old.keys(), ...own.keys()])].filter((id) => !isSame(old.get(id), own.get(id)));
      const now = sharedNow();
      /**
       * For each record that this tab has changed: when it first stored the change. If another tab overwrites the list at the same moment,
       * this tab stores its change again, unless the other tab has changed the same record later.
       */
      const since = new Map<string, number | undefined>();
      return editLocalJson(key, (value) => {
        const stored = read(value);
        const [known, next] = [byKey(stored), byKey(withoutMarks(stored))];
        for (const id of changed) {
          const record = own.get(id);
          if ((known.get(id)?.updatedAt ?? 0) > (since.get(id) ?? Number.POSITIVE_INFINITY)) continue;
          if (record) next.set(id, record);
          else next.delete(id);
        }
        const kept = newest([...next.values()]);
        // If the list is too long, its oldest records are left out. They are not marked as removed, because the user has not removed them.
        const isKept = byKey(kept);
        const others = stored.filter((one) => isKept.has(keyOf(one)) || !next.has(keyOf(one)));
        const all = newest(withMarks(others, kept, now));
        const written = byKey(all);
        for (const id of changed) since.set(id, since.get(id) ?? written.get(id)?.updatedAt);
        return isSame(all, stored) ? value : all;
      });
    },

    /**
     * Adds the records of a copy, such as that of the account at the gateway, to the stored list. Throws if the device has no space for the
     * result: a sign-in must not continue without the list of blocked people.
     */
    restore(copy: readonly T[]): void {
      const stored = loadAll();
      // Sort the records by date, so that the oldest are left out if there are too many.
      const all = joined(copy, stored).sort((a, b) => (a.updatedAt ?? 0) - (b.updatedAt ?? 0));
      if (!isSame(newest(all), stored) && !writeLocalJson(key, newest(all)))
        throw new ErrorForUser('common.storageFull');
    },
  };
}
