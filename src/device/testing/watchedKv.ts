import type { Kv } from '../kv';

/** Runs every write of a key-value store through `pass`, which can delay it or make it fail. */
export function watchedKv<K extends string>(kv: Kv<K>, pass: <R>(write: () => Promise<R>) => Promise<R>): Kv<K> {
  const watched =
    <A extends unknown[], R>(write: (...given: A) => Promise<R>) =>
    (...given: A): Promise<R> =>
      pass(() => write(...given));
  return {
    ...kv,
    put: watched(kv.put),
    delete: watched(kv.delete),
    update: watched(kv.update) as Kv<K>['update'],
    updateMany: watched(kv.updateMany),
  };
}
