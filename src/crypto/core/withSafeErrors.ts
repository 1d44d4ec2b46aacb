import { CryptoError } from '../CryptoError';

/** Replaces all errors except `CryptoError`, because texts of libraries and browsers may quote keys or plaintext. */
export function withSafeErrors<T extends Record<string, (...args: never[]) => unknown>>(operations: T): T {
  const safeError = (error: unknown) => (error instanceof CryptoError ? error : new CryptoError('encryption failure'));
  const guard =
    (operation: (...args: never[]) => unknown) =>
    (...args: never[]) => {
      try {
        const result = operation(...args);
        return result instanceof Promise
          ? result.catch((error) => {
              throw safeError(error);
            })
          : result;
      } catch (error) {
        throw safeError(error);
      }
    };
  return Object.fromEntries(Object.entries(operations).map(([name, run]) => [name, guard(run)])) as T;
}
