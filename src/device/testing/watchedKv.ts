import type { Kv } from '../kv';

/** Wraps a key-value store, so that a test can delay its writes or make them fail: each write is passed to `pass` first. */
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
