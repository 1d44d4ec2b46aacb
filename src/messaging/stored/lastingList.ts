/** A short list of people in local storage, with the marks of those who have left it. All tabs read and write it whole. */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { sharedNow } from '../../foundation/clock';
import { type Lasting, lastingRecords } from './lastingRecords';

type Options<T> = {
  key: LocalKey;
  /** Takes any stored value, and gives each record once. */
  read(value: unknown): readonly T[];
  keyOf(record: T): string;
  bare(record: T): T;
  /** The newest are kept, of the marks as many. */
  most?: number;
};

export function lastingList<T extends Lasting>({
  key,
  read,
  keyOf,
  bare,
  most = Number.POSITIVE_INFINITY,
}: Options<T>) {
  const { withMarks, join } = lastingRecords(keyOf, bare);
  const loadAll = () => read(readLocalJson(key));
  const write = (all: readonly T[]) => {
    const [marks, list] = [true, false].map((gone) =>
      all.filter((one) => Boolean(one.isDeleted) === gone).slice(-most),
    );
    writeLocalJson(key, [...list!, ...marks!]);
  };
  return {
    read,
    join,
    loadAll,
    load: (): readonly T[] => loadAll().filter((record) => !record.isDeleted),
    save: (list: readonly T[]): void => write(withMarks(loadAll(), list.slice(-most), sharedNow())),
    /** Takes in a copy with its marks. */
    restore: (copy: readonly T[]): void => write(join(copy, loadAll())),
  };
}
