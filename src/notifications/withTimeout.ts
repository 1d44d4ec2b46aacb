import { ErrorForUser } from '../foundation/ErrorForUser';
import type { TextKey } from '../foundation/texts/catalogs';

/** Fails with a word for the user when the time is up. */
export function withTimeout<T>(promise: Promise<T>, ms: number, key: TextKey): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new ErrorForUser(key)), ms);
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
