/**
 * A short list of people in local storage, with the marks of those who have left it. All tabs hold it, and each writes only what it
 * has changed itself: another one may have changed the rest at that very moment.
 */
import { editLocalJson } from '../../device/editLocalJson';
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { sharedNow } from '../../foundation/clock';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { type Lasting, lastingRecords, type Meet } from './lastingRecords';

type Options<T> = {
  key: LocalKey;
  /** Takes any stored value, and gives each record once. */
  read(value: unknown): readonly T[];
  keyOf(record: T): string;
  bare(record: T): T;
  /** Which of two records of one person holds, where their dates alone do not say it. */
  meet?: Meet<T>;
  /** The newest are kept, of the marks as many. */
  most?: number;
  /** What the user has begun has room of its own: whatever others send pushes out no more than that of others. */
  isOwn?(record: T): boolean;
};

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);

export function lastingList<T extends Lasting>({
  key,
  read,
  keyOf,
  bare,
  meet,
  most = Number.POSITIVE_INFINITY,
  isOwn = () => false,
}: Options<T>) {
  const { withMarks, join } = lastingRecords(keyOf, bare);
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

    /** `before` is what this tab held until now. False where there is no room for it. */
    save(list: readonly T[], before: readonly T[] = load()): boolean {
      if (isSame(list, load())) return true;
      const [old, own] = [byKey(before), byKey(list)];
      const changed = [...new Set([...old.keys(), ...own.keys()])].filter((id) => !isSame(old.get(id), own.get(id)));
      const now = sharedNow();
      /** From when the own changes count: what another tab says later holds. */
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
        // Where there is no room for somebody, nobody has answered them: that leaves no mark.
        const isKept = byKey(kept);
        const others = stored.filter((one) => isKept.has(keyOf(one)) || !next.has(keyOf(one)));
        const all = newest(withMarks(others, kept, now));
        const written = byKey(all);
        for (const id of changed) since.set(id, since.get(id) ?? written.get(id)?.updatedAt);
        return isSame(all, stored) ? value : all;
      });
    },

    /** Takes in a copy with its marks. Fails where there is no room for it: a sign-in that went on would lose who is blocked. */
    restore(copy: readonly T[]): void {
      const stored = loadAll();
      // What came last stands last, so that the same ones go each time where there is no room for all.
      const all = joined(copy, stored).sort((a, b) => (a.updatedAt ?? 0) - (b.updatedAt ?? 0));
      if (!isSame(newest(all), stored) && !writeLocalJson(key, newest(all)))
        throw new ErrorForUser('common.storageFull');
    },
  };
}
