import { ErrorForUser } from '../foundation/ErrorForUser';
import type { TextKey } from '../foundation/texts/catalogs';

/** Rejects with an error for the user if the promise takes longer than `ms` milliseconds. */
export function withTimeout<T>(promise: Promise<T>, ms: number, key: TextKey): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new ErrorForUser(key)), ms);
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
